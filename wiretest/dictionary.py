"""The table Pupil as clients and servers describe it: the fields ID, Name and Note, and two indices."""

from wire import boolean, identifier, integer, items, string

FIELDS = [('ID', 'nxtAutoInc', 10, 0, 4), ('Name', 'nxtShortString', 10, 4, 11),
          ('Note', 'nxtBlobMemo', 0, 15, 8)]  # name, type, units, offset, length

ENGINE = string('nx1xDefault')  # the name of every part of the storage
NONE, ZERO, ONE = boolean(False), integer(0), integer(1)
NO_LOCALE = ONE + NONE


def some(name, *values): return boolean(True) + string(name) + b''.join(values)


# Clients below version 20000 know less of each part, which the part's version tells them.
def item(old): return ONE + items() if old else integer(3) + items() + ZERO + string('')
def grown(old, number): return ONE if old else integer(number)
def unless(old, *values): return b'' if old else b''.join(values)


def index(old, name, key_class, duplicates, *key, number=b''):
    return b''.join([string('TnxIndexDescriptor'), string(key_class), number, string(name), ZERO,
                     item(old), ONE, ENGINE, string(''), boolean(duplicates),
                     item(old), unless(old, identifier('BKD'), ONE, NONE), ONE, *key])


def index_by_name(old=False, number=b''):
    """It has a number where it is sent without its table."""
    return index(old, 'ByName', 'TnxCompKeyDescriptor', True,
                 ONE, string('TnxTextKeyFieldDescriptor'), ONE,
                 item(old), grown(old, 2), string(''), string(''), boolean(True),
                 unless(old, NO_LOCALE, ZERO, ZERO, string('nbTop')), ONE, boolean(True), number=number)


def pupil_table(version=4, encryption=''):
    """Version 2 is for clients below 20000, version 3 for those below 30900."""
    old = version == 2
    file = item(old) + ONE + string('') + integer(4096) + integer(4) + ONE
    record = some('TnxBaseRecordDescriptor', item(old), grown(old, 2), ENGINE, unless(old, ZERO))
    heap = some('TnxBaseHeapDescriptor', item(old), grown(old, 2), ENGINE,
                some('TnxBaseBlockHeapDescriptor', item(old), ONE, ENGINE))
    blob = some('TnxHeapBlobDescriptor', item(old), grown(old, 2), ENGINE, unless(old, ZERO),
                grown(old, 2), heap)
    fields = integer(len(FIELDS)) + b''.join(
        string('TnxFieldDescriptor') + string(name) + string('') + string(type_name) + integer(units)
        + ZERO + NONE + item(old) + grown(old, 3) + integer(offset) + integer(length) + NONE + NONE
        + unless(old, NO_LOCALE, NONE)
        for name, type_name, units, offset, length in FIELDS)
    lengths = integer(23) + integer(24)
    indices = integer(2) + index(old, 'Order', 'TnxRefKeyDescriptor', False) + index_by_name(old)

    if old:
        return b''.join([
            identifier('VuzovIZ'), integer(version), b'NX!2', string(encryption), ENGINE, ENGINE, ENGINE,
            identifier('RecordDescriptor'), record,
            identifier('BlobDescriptor'), blob,
            identifier('FileDescriptor'), ONE, string('TnxFileDescriptor'), string(''), ZERO, file,
            identifier('FieldDescriptor'), fields,
            identifier('IndexDescriptor'), indices, ONE, lengths,
            identifier('CustomDescriptor'), ZERO,
            identifier('VuzovIZ')])

    def part(name, *values): return some(name, item(old), *values)
    return b''.join([
        identifier('VuzovIZ'), integer(version), b'NX!2', string(encryption),
        boolean(True) if version == 4 else b'',
        identifier('StreamDescriptor'), part('TnxBaseStreamDescriptor', ONE, ENGINE),
        identifier('FilesDescriptor'),
        part('TnxFilesDescriptor', ONE, ONE, string('TnxFileDescriptor'), string(''), file),
        item(old), ONE,
        identifier('LocaleDescriptor'), NO_LOCALE,
        identifier('RecordDescriptor'), record,
        identifier('BlobDescriptor'), blob,
        identifier('FieldsDescriptor'), part('TnxFieldsDescriptor', integer(2), fields, lengths, NONE),
        identifier('IndicesDescriptor'),
        part('TnxMainIndicesDescriptor', ONE, ENGINE, indices, ONE, ONE),
        identifier('AutoIncDescriptor'), part('TnxBaseAutoIncDescriptor', ONE, ENGINE, ZERO),
        identifier('CustomDescsDescriptor'), part('TnxCustomDescsDescriptor', ONE, ZERO),
        identifier('TablesDescriptor'), part('TnxTablesDescriptor', ONE, ZERO),
        identifier('CurrentID'), ZERO,
        identifier('VuzovIZ')])

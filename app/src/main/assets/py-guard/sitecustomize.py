"""Watches what a script deletes and moves.

Python imports this module before the script's first line, in the script itself and in every Python that it starts.
A script that the user doesn't know may delete and move only what lies in its own folders, or what it has made itself.
Anything else stays where it is, and the attempt is written down. After a deletion the script goes on as if the file were
gone; a move fails, since what comes next counts on it. In the folders of the task and its project, and in those that the
user has named, files may also get another name that is free, by which nothing is lost. A script that the user trusts may
do everything; all of it is written down.

The document that the script's task works on may have been saved by somebody else since the task last saw it. Then nobody
writes over it, trusted or not, who hasn't opened it again.

Nothing in here may make a script fail that would run without it.
"""
import builtins
import errno
import io
import itertools
import json
import os
import shutil
import sys
import time
from _thread import _local

_WARN = os.environ.get('QV_GUARD_MODE', '').strip().lower() == 'warn'
_LOG = os.environ.get('QV_GUARD_LOG', '')
_SCRIPT = os.environ.get('QV_GUARD_SCRIPT', '')
# A script that tries again until the file is gone would fill the disk with its attempts.
_MAX_RECORDS = 20000


class _Inner(_local):
    """Whether this thread is inside a watched function, whose own steps aren't judged again."""
    busy = False


_inner = _Inner()
_created = set()
_attempts = itertools.count()


def _full(path, folder=None):
    """The path as text; `folder` is the number of an open folder that it starts from."""
    path = os.fsdecode(path)
    return path if folder is None else os.path.join(os.readlink('/proc/self/fd/%d' % folder), path)


def _place(path, folder=None):
    """Where an entry really lies, in a form that all its spellings share; nothing when that can't be told.

    Links on the way are followed. The last name is not: a link is deleted, not what it points to.
    """
    try:
        path = _full(path, folder)
        if os.name == 'nt':
            # Windows works out `..` before it looks at links, the others when they get there.
            path = os.path.abspath(path)
        head, name = os.path.split(path)
        if name in ('', os.curdir, os.pardir):
            place = os.path.realpath(path)
        else:
            place = os.path.join(os.path.realpath(head or os.curdir), name)
        return _plain(os.path.normcase(place))
    except Exception:
        return ''


def _plain(place):
    """Without the mark of long Windows paths and without separators at the end."""
    if place.startswith('\\\\?\\unc\\'):
        place = '\\\\' + place[8:]
    elif place.startswith('\\\\?\\'):
        place = place[4:]
    return place.rstrip('\\/')


def _is_below(place, root):
    return place == root or place.startswith((root + os.sep, root + '/'))


def _root_places(variable='QV_GUARD_ROOTS'):
    try:
        places = [_plain(os.path.normcase(os.path.realpath(root))) for root in json.loads(os.environ[variable])]
        return [place for place in places if place]
    except Exception:
        return []


_ROOTS = _root_places()
_RENAMES = _root_places('QV_GUARD_RENAMES')
try:
    _TYPED = tuple(os.path.normcase(text) for text in json.loads(os.environ['QV_GUARD_TYPED']))
except Exception:
    _TYPED = ()
_OWN = _place(os.path.dirname(os.path.abspath(__file__)))


def _is_own(place):
    """Whether the script may delete or move what lies there."""
    if not place or place in _created:
        return True
    # Wherever this folder lies, no script takes the watchdog away.
    if _is_below(place, _OWN) or _is_below(_OWN, place):
        return False
    return any(_is_below(place, root) for root in _ROOTS)


def _may(op, path, folder=None, detail=''):
    """Judges an action, and writes it down where that is due."""
    if _inner.busy:
        return True
    place = _place(path, folder)
    if not _WARN and _is_own(place):
        return True
    # Cleaning up what isn't there fails as always, and scripts count on that.
    if place and not os.path.lexists(place):
        return True
    _record(op, path, folder, detail, 'allowed' if _WARN else 'skipped')
    return _WARN


def _record(op, path, folder, detail, kind):
    attempt = next(_attempts)
    if attempt >= _MAX_RECORDS:
        return
    target = _write_down(op, path, folder, detail, kind)
    try:
        if attempt == 0:
            done = '已放行（白名单）' if kind == 'allowed' else '已跳过'
            print('[脚本安全看门狗] %s任务范围外的删除/移动：%s %s（软件已记录本次动作）' % (done, op, target),
                  file=sys.stderr, flush=True)
    except Exception:
        pass


def _write_down(op, path, folder, detail, kind):
    """Answers the path as it is written down."""
    target = ''
    try:
        target = os.path.abspath(_full(path, folder))
        if _LOG:
            record = {'op': op, 'target': target, 'kind': kind, 'detail': detail,
                      'script': _SCRIPT, 'pid': os.getpid(), 'time': round(time.time(), 3)}
            line = json.dumps(record, ensure_ascii=False) + '\n'
            log = os.open(_LOG, os.O_WRONLY | os.O_CREAT | os.O_APPEND, 0o600)
            try:
                # In one piece, because other processes write here too. Names may hold bytes that are no text.
                os.write(log, line.encode('utf-8', 'backslashreplace'))
            finally:
                os.close(log)
    except Exception:
        pass
    return target


class _Document:
    """What this process knows of the document that its task works on."""

    def __init__(self):
        self._name = ''
        self._is_written = False
        try:
            path, self._seen = json.loads(os.environ['QV_GUARD_DOCUMENT'])
            self._place = _place(path)
            self._name = os.path.normcase(os.path.basename(path))
        except Exception:
            pass

    def _is_at(self, path, folder):
        try:
            # Every file that is opened is compared, and asking the disk takes its time.
            name = os.path.normcase(os.path.basename(os.fsdecode(path)))
            return self._name != '' and name == self._name and _place(path, folder) == self._place
        except Exception:
            return False

    def _version(self):
        try:
            state = os.stat(self._place)
            return [state.st_size, state.st_mtime_ns // 1000000]
        except OSError:
            return None

    def _is_seen(self):
        now = self._version()
        if now is None or self._seen is None:
            return now == self._seen
        # The platform's clock has no nanoseconds, so one of the two may have been rounded up.
        return now[0] == self._seen[0] and abs(now[1] - self._seen[1]) <= 1

    def read(self, path, folder=None):
        if self._is_at(path, folder) and not self._is_written:
            self._seen = self._version()
            _write_down('open', path, folder, json.dumps(self._seen, separators=(',', ':')), 'read')

    def write(self, path, folder=None):
        """Before it is written, replaced, moved or deleted."""
        if not self._is_at(path, folder) or self._is_written:
            return
        if not self._is_seen():
            _write_down('open', path, folder, '', 'kept')
            raise PermissionError(errno.EACCES, _CHANGED, os.fsdecode(path))
        self._is_written = True
        _write_down('open', path, folder, '', 'written')


_CHANGED = '这份文档在本步开始后被其他人或别的任务改动并保存过，没有写入。请先打开它现在的内容，在其基础上修改后再保存'


def _carry_out(original, *args, **kwargs):
    if _inner.busy:
        return original(*args, **kwargs)
    _inner.busy = True
    try:
        return original(*map(_judged, args), **{name: _judged(value) for name, value in kwargs.items()})
    finally:
        _inner.busy = False


def _judged(value):
    """The script's own functions are judged even when a watched one calls them."""
    if not callable(value):
        return value

    def call(*args, **kwargs):
        _inner.busy = False
        try:
            return value(*args, **kwargs)
        finally:
            _inner.busy = True
    return call


def _deletes(op):
    def delete(original, path, *args, **kwargs):
        path = os.fspath(path)
        if _may(op, path, kwargs.get('dir_fd')):
            _document.write(path, kwargs.get('dir_fd'))
            return _carry_out(original, path, *args, **kwargs)
    return delete


def _remove_dirs(original, name):
    """Empty folders above go too, as long as they are the script's own."""
    name = os.fspath(name)
    if not _may('removedirs', name):
        return
    if _WARN:
        return _carry_out(original, name)
    _carry_out(os.rmdir, name)
    # Only those that the path names: `a/b` says nothing of the folder that holds `a`.
    above, last = os.path.split(name)
    if not last:
        above, last = os.path.split(above)
    try:
        while above and last and _is_own(_place(above)):
            _carry_out(os.rmdir, above)
            above, last = os.path.split(above)
    except OSError:
        pass


def _moves(op):
    def move(original, src, dst, *args, **kwargs):
        src, dst = os.fspath(src), os.fspath(dst)
        landing = _landing(src, dst) if op == 'move' else dst
        folders = kwargs.get('src_dir_fd'), kwargs.get('dst_dir_fd')
        place = _place(landing, folders[1])
        only_renames = _only_renames(_place(src, folders[0]), place)
        if not only_renames and not _may(op, src, folders[0], 'move->' + os.fsdecode(dst)):
            raise PermissionError(errno.EACCES, _NO_MOVE, src, None, dst)
        _document.write(src, folders[0])
        _document.write(landing, folders[1])
        if only_renames:
            try:
                return _carry_out(original, src, dst, *args, **kwargs)
            finally:
                # The script may have had something of its own there before.
                _created.discard(place)
        with _Making(landing, folders[1]):
            return _carry_out(original, src, dst, *args, **kwargs)
    return move


_NO_MOVE = '脚本安全看门狗：任务范围外的文件不能移走或覆盖，只能在任务或项目文件夹内原地改成没有被占用的名字'


def _may_rename(place):
    global _typed_places
    if any(_is_below(os.path.dirname(place), root) for root in _RENAMES):
        return True
    if _typed_places is None:
        _typed_places = [_typed_place(text) for text in _TYPED]
    return any(typed and _is_below(place, typed) for typed in _typed_places)


_typed_places = None


def _typed_place(text):
    """No sign ends a path in the user's words: it goes as far as something lies there. A whole disk is nobody's folder."""
    for end in range(len(text), 0, -1):
        path = text[:end]
        if path[-1] not in ' .' and os.path.lexists(path):
            place = _place(path)
            return place if os.path.dirname(place) != place and not place.endswith(':') else ''
    return ''


def _only_renames(place, landing):
    """Whether somebody else's file gets a free name beside its old one. It stays theirs."""
    if _inner.busy or _WARN or not place or not landing or _is_own(place):
        return False
    folder = os.path.dirname(place)
    if folder != os.path.dirname(landing) or not _may_rename(place):
        return False
    # Where case doesn't count, the old name in other letters is free too.
    return landing == place or not os.path.lexists(landing)


def _copy(original, src, dst, *args, **kwargs):
    with _Making(_landing(src, dst)):
        return original(src, dst, *args, **kwargs)


def _make_dir(original, path, *args, **kwargs):
    with _Making(path, kwargs.get('dir_fd')):
        return original(path, *args, **kwargs)


def _open(original, file, mode='r', *args, **kwargs):
    if isinstance(file, int) or not isinstance(mode, str):
        return original(file, mode, *args, **kwargs)
    (_document.write if set('wax+') & set(mode) else _document.read)(file)
    if not set('wax') & set(mode):
        return original(file, mode, *args, **kwargs)
    with _Making(file):
        return original(file, mode, *args, **kwargs)


def _open_number(original, path, flags, *args, **kwargs):
    writes = flags & (os.O_WRONLY | os.O_RDWR | os.O_TRUNC)
    (_document.write if writes else _document.read)(path, kwargs.get('dir_fd'))
    if not flags & os.O_CREAT:
        return original(path, flags, *args, **kwargs)
    with _Making(path, kwargs.get('dir_fd')):
        return original(path, flags, *args, **kwargs)


def _landing(src, dst):
    """Into an existing folder things go under their own name."""
    try:
        if os.path.isdir(dst):
            return os.path.join(os.fsdecode(dst), os.path.basename(os.fsdecode(src).rstrip('\\/')))
    except Exception:
        pass
    return dst


class _Making:
    """Around a call that may make a file or folder. What was there before never becomes the script's own."""

    def __init__(self, path, folder=None):
        self._place = _place(path, folder)
        self._is_new = self._place != '' and not os.path.lexists(self._place)

    def __enter__(self):
        pass

    def __exit__(self, error, *_):
        if error is None and self._is_new:
            _created.add(self._place)


class _Watched:
    """Stands in for a function. It is no function itself, because kept in a class that would become a method."""

    def __init__(self, module, name, call):
        self.__wrapped__ = getattr(module, name)
        self.__module__ = module.__name__
        self.__name__ = self.__qualname__ = name
        self.__doc__ = self.__wrapped__.__doc__
        self._call = call

    def __call__(self, *args, **kwargs):
        return self._call(self.__wrapped__, *args, **kwargs)

    def __getattr__(self, name):
        return getattr(self.__wrapped__, name)

    def __reduce__(self):
        # Sent to another process it is looked up there by its name, and so watched too.
        return self.__name__


def _watch(module, name, call):
    try:
        watched = _Watched(module, name, call)
        for supporting in (os.supports_dir_fd, os.supports_fd, os.supports_follow_symlinks):
            if watched.__wrapped__ in supporting:
                supporting.add(watched)
        setattr(module, name, watched)
    except Exception:
        pass


def _run_hidden_module():
    """An installation may have a module of this name itself, which this one hides."""
    from importlib.machinery import PathFinder
    from importlib.util import module_from_spec
    found = PathFinder.find_spec(__name__, [folder for folder in sys.path if _place(folder) != _OWN])
    if found and found.loader:
        found.loader.exec_module(module_from_spec(found))


_document = _Document()

for _name in ('remove', 'unlink', 'rmdir'):
    _watch(os, _name, _deletes(_name))
_watch(os, 'removedirs', _remove_dirs)
for _name in ('rename', 'replace'):
    _watch(os, _name, _moves(_name))
# `makedirs` makes each of its folders with this one.
_watch(os, 'mkdir', _make_dir)
_watch(shutil, 'rmtree', _deletes('rmtree'))
_watch(shutil, 'move', _moves('move'))
for _name in ('copy', 'copy2', 'copyfile'):
    _watch(shutil, _name, _copy)
_watch(os, 'open', _open_number)
_watch(io, 'open', _open)
builtins.open = io.open

try:
    _run_hidden_module()
except Exception:
    pass

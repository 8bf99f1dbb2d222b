"""Merges Word files into one, without a model.

    python merge_docx.py INPUT.json [1|0]

The input names `files`, in their order, and `out`. With 0, docxcompose is never tried. The last line printed is the
answer: {"ok": …, "mode": …, "err": …}.
"""
import sys

# The script is run from a folder that agents write into: a docx.py or json.py there must not be imported.
if not getattr(sys.flags, "safe_path", False) and not sys.flags.isolated:
    del sys.path[0]

import copy
import importlib
import json
import os
import shutil
import site
import subprocess

PACKAGES = {"docx": "python-docx==1.2.0", "docxcompose.composer": "docxcompose==1.4.0"}
PIP_TIMEOUT_S = 180

WORD = "{http://schemas.openxmlformats.org/wordprocessingml/2006/main}"
REFERENCE = "{http://schemas.openxmlformats.org/officeDocument/2006/relationships}"
DRAWING_PROPERTIES = "{http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing}docPr"

# These point to what the new document doesn't get. Word takes a file with such a loose end for broken.
LEFT_BEHIND = [
    WORD + name
    for name in ("headerReference", "footerReference", "printerSettings", "commentReference", "commentRangeStart", "commentRangeEnd")
]
NOTES = [WORD + "footnoteReference", WORD + "endnoteReference"]


def can_import(module):
    try:
        importlib.import_module(module)
        return True
    except Exception:
        return False


def ensure(module):
    """Whether the module can be used, if need be after installing it."""
    if can_import(module):
        return True
    listed = os.environ.get("DSH_PIP_MIRRORS", "").replace(",", " ").replace(";", " ").split()
    mirrors = [address for address in listed if address.lower().startswith("https://")][:2]
    for index in [[]] + [["--index-url", address] for address in mirrors]:
        install(PACKAGES[module], index)
        if can_import(module):
            return True
    return False


def install(package, index):
    command = [sys.executable, "-m", "pip", "install", "--quiet", "--no-input", "--disable-pip-version-check"]
    silent = dict(stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    try:
        # With -m, Python imports from the folder that it runs in.
        subprocess.run(command + index + [package], cwd=os.path.dirname(sys.executable), timeout=PIP_TIMEOUT_S, **silent)
        # The user's own packages may have had no folder when Python started.
        if site.ENABLE_USER_SITE:
            site.addsitedir(site.getusersitepackages())
    except Exception:
        pass
    importlib.invalidate_caches()


class Merged:
    """A blank document that takes the bodies of others, with their pictures and links."""

    def __init__(self):
        import docx

        self.document = docx.Document()
        self.body = self.document.element.body
        self.pictures = 0
        for element in list(self.body):
            if element.tag != WORD + "sectPr":
                self.body.remove(element)
        self.section = self.body[-1]

    def append(self, source):
        new_ids = {}
        for element in source.element.body:
            if element.tag == WORD + "sectPr":
                continue
            element = copy.deepcopy(element)
            for loose_end in list(element.iter(*LEFT_BEHIND)):
                if loose_end is not element:
                    loose_end.getparent().remove(loose_end)
            if element.tag not in LEFT_BEHIND:
                self.carry_references(element, source.part, new_ids)
                self.section.addprevious(element)

    def carry_references(self, element, part, new_ids):
        for node in element.iter("*"):
            if node.tag in NOTES:
                raise ValueError("footnotes can't be carried over")
            for name, old_id in node.items():
                if name.startswith(REFERENCE) and old_id:
                    if old_id not in new_ids:
                        new_ids[old_id] = self.relate(part.rels[old_id])
                    node.set(name, new_ids[old_id])

    def relate(self, relation):
        from docx.opc.packuri import PackURI
        from docx.opc.part import Part

        own = self.document.part
        if relation.is_external:
            return own.relate_to(relation.target_ref, relation.reltype, is_external=True)
        if not relation.reltype.endswith("/image"):
            raise ValueError("a %s can't be carried over" % relation.reltype.rsplit("/", 1)[-1])
        # Every source has an image1.png of its own.
        self.pictures += 1
        picture = relation.target_part
        name = PackURI("/word/media/image%d.%s" % (self.pictures, picture.partname.ext))
        return own.relate_to(Part(name, picture.content_type, picture.blob, own.package), relation.reltype)

    def save(self, out):
        for number, drawing in enumerate(self.body.iter(DRAWING_PROPERTIES), 1):
            drawing.set("id", str(number))
        self.document.save(out)


def merge_bodies(files, out):
    import docx

    merged = Merged()
    for position, file in enumerate(files):
        if position > 0:
            merged.document.add_page_break()
        merged.append(docx.Document(file))
    merged.save(out)


def compose(files, out):
    import docx
    from docxcompose.composer import Composer

    composer = Composer(docx.Document(files[0]))
    for file in files[1:]:
        composer.append(docx.Document(file))
    composer.save(out)


def merge(files, out, may_compose):
    """Answers the way that worked, and what went wrong when none did."""
    if not files:
        return "", "no files"
    if not ensure("docx"):
        return "", "python-docx unavailable"
    if len(files) == 1:
        try:
            shutil.copyfile(files[0], out)
            return "copy", ""
        except Exception as error:
            return "", "copy failed: %s" % error
    errors = []
    for mode, strategy in (("pydocx", merge_bodies), ("docxcompose", compose)):
        if strategy is compose and not (may_compose and ensure("docxcompose.composer")):
            break
        try:
            strategy(files, out)
            return mode, ""
        except Exception as error:
            errors.append("%s: %s" % (mode, error))
    return "", " | ".join(errors)


def main(input_file, flag="1"):
    with open(input_file, encoding="utf-8") as opened:
        wanted = json.load(opened)
    # Half a document must never stand under the deliverable's name. The application knows this one, and clears it away.
    unfinished = os.path.join(os.path.dirname(wanted["out"]), "_dsh_merge_output.tmp")
    mode, error = merge([file for file in wanted["files"] if os.path.isfile(file)], unfinished, flag != "0")
    if mode:
        os.replace(unfinished, wanted["out"])
    print(json.dumps({"ok": bool(mode), "mode": mode, "err": error}))


main(*sys.argv[1:])

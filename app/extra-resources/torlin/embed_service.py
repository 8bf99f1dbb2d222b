"""The resident embedding service: loads one model, and turns texts into vectors for programs on this machine.

    python embed_service.py --model BAAI/bge-small-zh-v1.5 --port 8777 --idle-timeout 3600

It is found through the state file in the user's home folder, and ends by itself when nobody has asked for a while.
The platform shows the last line that it prints as the reason of a failure.

Each user of the machine has one of their own. All of them can reach its port, or take it first, so the state file also
holds a secret, by which service and callers prove themselves: each answers a random challenge of the other's.
"""

import argparse
import base64
import hmac
import http.client
import importlib.util
import json
import os
import secrets
import socketserver
import sys
import threading
import time
from http.server import BaseHTTPRequestHandler

HOST = "127.0.0.1"
STATE_FILE = os.path.join(os.path.expanduser("~"), ".torlin_service.json")
LOCK_FILE = os.path.join(os.path.expanduser("~"), ".torlin_service.lock")
CHALLENGE_HEADER = "X-Oltrane-Challenge"
PROOF_HEADER = "X-Oltrane-Proof"


def load_model(name):
    from sentence_transformers import SentenceTransformer

    return SentenceTransformer(name)


class Service(socketserver.ThreadingTCPServer):
    daemon_threads = True
    # On Windows this would let two services share the port.
    allow_reuse_address = os.name != "nt"

    def __init__(self, port, model_name):
        try:
            super().__init__((HOST, port), Handler)
        except OSError:
            # Another program, or another user's service, has the usual port.
            super().__init__((HOST, 0), Handler)
        self.port = self.server_address[1]
        self.model_name = model_name
        self.model = None
        self.dim = 0
        self.last_request = time.monotonic()
        self.encoding = threading.Lock()
        self.ending = threading.Event()
        self.secret = secrets.token_hex(32)
        self.challenge = secrets.token_hex(32)

    def load(self):
        model = load_model(self.model_name)
        self.dim = len(model.encode(["ping"], show_progress_bar=False)[0])
        self.model = model
        self.last_request = time.monotonic()

    def encode(self, texts, batch_size):
        import numpy

        rows = [numpy.zeros((0, self.dim))]
        for start in range(0, len(texts), batch_size):
            # A batch at a time, so that a question needn't wait for a whole document.
            with self.encoding:
                batch = texts[start : start + batch_size]
                rows.append(
                    self.model.encode(batch, batch_size=batch_size, normalize_embeddings=True, show_progress_bar=False)
                )
                self.last_request = time.monotonic()
            time.sleep(0.001)
        return numpy.vstack(rows).astype("<f4")

    def health(self, _body):
        return {"model": self.model_name, "dim": self.dim, "backend": "sentence-transformers", "port": self.port}

    def embed_query(self, body):
        return {"vec": self.encode([str(body["text"])], 1)[0].tolist()}

    def embed_docs(self, body):
        vectors = self.encode([str(text) for text in body["texts"]], max(1, int(body.get("batch_size") or 32)))
        return {"b64": base64.b64encode(vectors.tobytes()).decode("ascii"), "dim": self.dim, "n": len(vectors)}

    def wait_for_end(self, idle_timeout):
        while not self.ending.wait(min(5, idle_timeout / 4)):
            if time.monotonic() - self.last_request > idle_timeout and not self.encoding.locked():
                return


OPERATIONS = {
    ("GET", "/health"): Service.health,
    ("POST", "/embed_query"): Service.embed_query,
    ("POST", "/embed_docs"): Service.embed_docs,
}


class Handler(BaseHTTPRequestHandler):
    def answer(self):
        service = self.server
        sent = b""
        if self.is_let_in():
            service.last_request = time.monotonic()
            sent = self.rfile.read(int(self.headers.get("Content-Length") or 0))
        elif self.path != "/health":
            return self.send(401, {"ok": False, "error": "只接受本用户的请求"})
        operation = OPERATIONS.get((self.command, self.path))
        if (self.command, self.path) == ("POST", "/shutdown"):
            self.send(200, {"ok": True})
            service.ending.set()
        elif not operation:
            self.send(404, {"ok": False, "error": "未知的操作"})
        elif service.model is None:
            self.send(503, {"ok": False, "error": "向量模型加载中", "loading": True})
        else:
            try:
                status, answer = 200, {"ok": True, **operation(service, json.loads(sent or "{}"))}
            except Exception as error:
                status, answer = 500, {"ok": False, "error": one_line(error)}
            self.send(status, answer)

    do_GET = do_POST = answer

    def is_let_in(self):
        service = self.server
        expected = proof_of(service.secret, "caller", service.port, service.challenge)
        return hmac.compare_digest(self.headers.get(PROOF_HEADER, "").encode(), expected.encode())

    def send(self, status, answer):
        body = json.dumps(answer).encode()
        self.send_response(status)
        self.send_header("Content-Type", "application/json; charset=utf-8")
        self.send_header("Content-Length", str(len(body)))
        challenge = self.headers.get(CHALLENGE_HEADER)
        if challenge:
            self.send_header(PROOF_HEADER, proof_of(self.server.secret, "service", self.server.port, challenge))
            self.send_header(CHALLENGE_HEADER, self.server.challenge)
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *_):
        pass


def one_line(error):
    return " ".join(f"{type(error).__name__}: {error}".split())


def proof_of(secret, side, port, challenge):
    return hmac.new(secret.encode(), f"{side} {port} {challenge}".encode(), "sha256").hexdigest()


def write_state(service):
    draft = f"{STATE_FILE}.{os.getpid()}.tmp"
    with open(os.open(draft, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), "w", encoding="utf-8") as file:
        json.dump({"host": HOST, "port": service.port, "secret": service.secret}, file)
    os.replace(draft, STATE_FILE)


def take_lock():
    """A file that stays locked while this process lives; nothing when another service of the user's has it."""
    file = open(LOCK_FILE, "a")
    try:
        if os.name == "nt":
            import msvcrt

            msvcrt.locking(file.fileno(), msvcrt.LK_NBLCK, 1)
        else:
            import fcntl

            fcntl.flock(file, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except (BlockingIOError, PermissionError):
        return file.close()
    except OSError:
        # Some network drives know no locks. Two services are better than none.
        pass
    return file


def model_served():
    """By the user's own service; nothing while it is still loading."""
    try:
        with open(STATE_FILE, encoding="utf-8") as file:
            state = json.load(file)
        challenge = secrets.token_hex(32)
        connection = http.client.HTTPConnection(HOST, state["port"], timeout=30)
        connection.request("GET", "/health", headers={CHALLENGE_HEADER: challenge})
        response = connection.getresponse()
        proof = proof_of(state["secret"], "service", state["port"], challenge)
        return json.load(response).get("model") if response.getheader(PROOF_HEADER) == proof else None
    except (OSError, ValueError, KeyError, TypeError, AttributeError, http.client.HTTPException):
        return None


def main():
    for stream in (sys.stdout, sys.stderr):
        stream.reconfigure(encoding="utf-8", errors="replace", line_buffering=True)
    parser = argparse.ArgumentParser()
    parser.add_argument("--model", required=True)
    parser.add_argument("--port", type=int, required=True)
    parser.add_argument("--idle-timeout", type=float, default=3600)
    args = parser.parse_args()

    if not all(importlib.util.find_spec(name) for name in ("numpy", "sentence_transformers")):
        sys.exit("缺少 Python 库，请运行：pip install numpy torch sentence-transformers")
    # Of two that start together only one loads the model.
    while not (lock := take_lock()):
        served = model_served()
        if served == args.model:
            # Tells the platform that all is well.
            return os.utime(STATE_FILE)
        if served:
            sys.exit(f"已有使用其他模型的向量服务在运行：{served}")
        time.sleep(0.5)

    service = Service(args.port, args.model)
    write_state(service)
    threading.Thread(target=service.serve_forever, daemon=True).start()
    try:
        service.load()
    except Exception as error:
        sys.exit(f"向量模型加载失败：{one_line(error)}")
    print(f"向量服务已就绪：{args.model}，{service.dim} 维，端口 {service.port}")
    service.wait_for_end(args.idle_timeout)
    print("向量服务已结束")
    lock.close()


if __name__ == "__main__":
    main()

# Prints what Python's mail reader finds in a message: the headers, then type, file name, content id and content
# of each part. lesen.pl prints the same.
import base64
import email
import email.policy
import sys


def teil(nachricht, tiefe):
    felder = [nachricht.get_content_type(), nachricht.get_filename() or "", nachricht["Content-ID"] or ""]
    if not nachricht.is_multipart():
        inhalt = nachricht.get_payload(decode=True)
        if nachricht.get_content_maintype() == "text" and not nachricht.get_filename():
            inhalt = inhalt.replace(b"\r\n", b"\n").removesuffix(b"\n")
        felder.append(base64.b64encode(inhalt).decode())
    print("-" * tiefe + "|".join(felder))
    if nachricht.is_multipart():
        for jeder in nachricht.iter_parts():
            teil(jeder, tiefe + 1)


sys.stdout.reconfigure(encoding="utf-8")
nachricht = email.message_from_binary_file(sys.stdin.buffer, policy=email.policy.default)
for name, wert in nachricht.items():
    if not name.lower().startswith("content-"):
        print(f"{name}: {wert}")
teil(nachricht, 0)

/** The bytes of what the program sends as Base64. */
export function alsBytes(daten: string): Uint8Array<ArrayBuffer> {
  const schnell = (Uint8Array as unknown as { fromBase64?: (s: string) => Uint8Array<ArrayBuffer> })
    .fromBase64;
  if (schnell) return schnell.call(Uint8Array, daten);
  const text = atob(daten);
  const bytes = new Uint8Array(text.length);
  for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i);
  return bytes;
}

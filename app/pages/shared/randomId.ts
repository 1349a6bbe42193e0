/** A random UUID, as browsers name their own files: `crypto.randomUUID` is missing where the page came without TLS. */
export function randomId(): string {
  const address = URL.createObjectURL(new Blob([]));
  URL.revokeObjectURL(address);
  return address.slice(-36);
}

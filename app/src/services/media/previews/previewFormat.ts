export type PreviewFormat = 'jpg' | 'png' | 'avif' | 'svg';

const PNG = Buffer.from('89504e470d0a1a0a', 'hex');
const JPEG = Buffer.from('ffd8ff', 'hex');
/** A waveform as this system draws it, and nothing that could run a script. */
const WAVEFORM =
  /^<svg xmlns="http:\/\/www\.w3\.org\/2000\/svg" viewBox="0 0 \d+ \d+"><path fill="none" stroke="#8ec5ff" d="[ML\d. ]+"\/><\/svg>$/;

/** Whether the bytes are a picture of that format. */
export function isPreview(bytes: Buffer, format: PreviewFormat): boolean {
  if (format === 'jpg') return bytes.length > JPEG.length && bytes.subarray(0, JPEG.length).equals(JPEG);
  if (format === 'png') return bytes.length > PNG.length && bytes.subarray(0, PNG.length).equals(PNG);
  return format === 'avif' ? isAvif(bytes) : WAVEFORM.test(bytes.toString('utf8'));
}

function isAvif(bytes: Buffer): boolean {
  if (bytes.length < 16 || bytes.toString('latin1', 4, 8) !== 'ftyp') return false;
  const size = bytes.readUInt32BE(0);
  if (size < 16 || size > bytes.length || size % 4 !== 0) return false;
  const brands = [bytes.toString('latin1', 8, 12), ...(bytes.toString('latin1', 16, size).match(/.{4}/gs) ?? [])];
  return brands.some((brand) => brand === 'avif' || brand === 'avis');
}

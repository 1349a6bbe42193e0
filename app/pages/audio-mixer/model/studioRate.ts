export const STUDIO_RATE = 48_000;
/** So many samples on the way to each new one. */
const TAPS = 32;

/** Brings interleaved sound to 48 kHz, piece by piece, as one stream. */
export function toStudioRate(rate: number, channels: number): (piece: Float32Array) => Float32Array {
  if (rate === STUDIO_RATE) return (piece) => piece;
  const common = divisor(rate, STUDIO_RATE);
  const [up, down] = [STUDIO_RATE / common, rate / common];
  const weights = Array.from({ length: up }, (_, step) => weightsAt(step / up, Math.min(1, up / down)));
  let rest = new Float32Array((TAPS - 1) * channels);
  /** Of the next sample, in parts of a frame. */
  let position = 0;
  return (piece) => {
    const sound = new Float32Array(rest.length + piece.length);
    sound.set(rest);
    sound.set(piece, rest.length);
    const last = sound.length / channels - TAPS;
    const made = new Float32Array(Math.max(0, Math.ceil(((last + 1) * up - position) / down)) * channels);
    for (let index = 0; index < made.length; position += down) {
      const first = Math.floor(position / up) * channels;
      const weight = weights[position % up]!;
      for (let channel = 0; channel < channels; channel += 1, index += 1) {
        let sum = 0;
        for (let tap = 0; tap < TAPS; tap += 1) sum += sound[first + tap * channels + channel]! * weight[tap]!;
        made[index] = sum;
      }
    }
    const used = Math.min(Math.floor(position / up), sound.length / channels);
    rest = sound.slice(used * channels);
    position -= used * up;
    return made;
  };
}

const divisor = (a: number, b: number): number => (b === 0 ? a : divisor(b, a % b));

/** A windowed sinc around a moment between the middle two samples; together they weigh 1. */
function weightsAt(part: number, cutoff: number): Float32Array {
  const weights = Float32Array.from({ length: TAPS }, (_, tap) => {
    const away = tap - (TAPS / 2 - 1) - part;
    const turn = Math.PI * away * cutoff;
    const window = Math.cos((Math.PI * away) / (TAPS + 1)) ** 2;
    return (turn === 0 ? 1 : Math.sin(turn) / turn) * window;
  });
  const sum = weights.reduce((total, weight) => total + weight, 0);
  return weights.map((weight) => weight / sum);
}

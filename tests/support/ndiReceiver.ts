import * as loopback from '../../app/src/ndi/loopback-ndi/index.ts';

// A program of its own on this computer that watches NDI sources and tells its parent about every frame.

export interface SeenFrame {
  source: string;
  type: 'video' | 'audio';
  at: number;
  timecode: string;
  width?: number;
  height?: number;
  frameRate?: number;
  samples?: number;
  /** The first opaque or half transparent pixel as blue, green, red, alpha; null on an empty picture. */
  pixel?: number[] | null;
  peak?: number;
  /** The lowest value of the first channel, and the biggest step between two that follow each other. */
  low?: number;
  step?: number;
  /** Where in the block anything is heard for the first time; -1 in silence. */
  onset?: number;
}

process.on('message', (sourceNames: string[]) => {
  for (const name of sourceNames) void watch(name);
});
process.on('disconnect', () => process.exit(0));

async function watch(source: string): Promise<void> {
  let before = 0;
  const receiver = await loopback.receive({ source: { name: source } });
  for (;;) {
    const frame = await receiver.data();
    const seen = { source, type: frame.type, at: performance.now(), timecode: String(frame.timecode) };
    if (frame.type === 'audio') {
      const samples = new Float32Array(frame.data.buffer, frame.data.byteOffset, frame.data.length / 4);
      let step = 0;
      for (const value of samples.subarray(0, frame.samples)) {
        step = Math.max(step, Math.abs(value - before));
        before = value;
      }
      process.send?.({
        ...seen,
        samples: frame.samples,
        low: Math.min(...samples.subarray(0, frame.samples)),
        step,
        peak: samples.reduce((peak, value) => Math.max(peak, value), 0),
        onset: samples.subarray(0, frame.samples).findIndex((value) => Math.abs(value) > 0.01),
      });
      continue;
    }
    const at = new Uint32Array(frame.data.buffer, frame.data.byteOffset, frame.data.length / 4).findIndex(Boolean) * 4;
    process.send?.({
      ...seen,
      width: frame.xres,
      height: frame.yres,
      frameRate: frame.frameRateN / frame.frameRateD,
      pixel: at < 0 ? null : [...frame.data.subarray(at, at + 4)],
    });
  }
}

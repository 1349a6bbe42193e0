import sharp from 'sharp';
import type { ReceivedVideo } from '../binding.ts';
import type { NdiLiveInputFrame } from './receiverMessages.ts';

const JPEG = { quality: 80 };

// one picture after the other: further threads would only take time from the outputs
sharp.concurrency(1);

export type Pack = (video: ReceivedVideo) => Promise<Pick<NdiLiveInputFrame, 'lineStrideBytes' | 'data'>>;

/** Small enough that the engine's main loop doesn't notice it. */
export async function packed({ data, xres, yres, lineStrideBytes }: ReceivedVideo) {
  if (!data?.length) return { lineStrideBytes, data: Buffer.alloc(0) };
  const rows = sharp(data, { raw: { width: lineStrideBytes / 4, height: yres, channels: 4 } });
  const picture = rows.extract({ left: 0, top: 0, width: xres, height: yres }).flatten();
  return { lineStrideBytes: xres * 4, data: await picture.jpeg(JPEG).toBuffer() };
}

export const copied = async ({ data, lineStrideBytes }: ReceivedVideo) => ({
  lineStrideBytes,
  data: Buffer.from(data ?? []),
});

/*
 * Offers a source on a free loopback port and writes its pictures and sound to whoever connects. A
 * picture is copied once into memory of the sender's own, shared by the receivers that want it in
 * full, and reused when the last write has ended; those with the lowest bandwidth share a reduced
 * one. The count of pictures under way, kept for each receiver, decides who gets the next. The
 * source is registered only once it listens, and is taken back on destroy or when the process
 * exits.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { hostname } from 'node:os';
import type { NativeAudioFrame, NativeVideoFrame, NdiSender } from '../binding.ts';
import { scaleBgra, unpremultiplyBgra } from '../pictures/pixels.ts';
import { BANDWIDTH_LOWEST } from './formats.ts';
import { register, sources } from './registry.ts';
import { type Description, headOf } from './wire.ts';

/** A receiver that still takes this many pictures gets no further one: it misses some instead of lagging. */
const MAX_PICTURES_ON_THE_WAY = 2;
/**
 * Compared with what is queued in a socket, pictures included. Beyond it, sound blocks are left
 * out for that receiver alone.
 */
const MAX_BYTES_BEHIND = 64 * 1024 * 1024;
/** What a receiver gets that asked for the lowest bandwidth. */
const SMALL_WIDTH = 640;

interface Receiver {
  /** Its first byte; until then it gets no picture. */
  bandwidth?: number;
  /**
   * Goes up when a picture is handed to the socket and down when its write has ended.
   */
  pictures: number;
}

export async function send({ name }: { name: string }): Promise<NdiSender> {
  const receivers = new Map<Socket, Receiver>();
  const spare: Buffer[] = [];
  const server = createServer((socket) => {
    const receiver: Receiver = { pictures: 0 };
    receivers.set(socket.setNoDelay(true), receiver);
    socket.on('error', () => {}).on('close', () => receivers.delete(socket));
    // Only the first byte of the first chunk counts, as `??=` keeps what is there. Listening also
    // keeps the stream flowing, so that its end is noticed.
    socket.on('data', ([bandwidth]) => {
      receiver.bandwidth ??= bandwidth;
    });
  });
  // Port 0 lets the system choose. The port is known only after this, and the registry entry needs
  // it.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const advertisedName = freeName(name);
  const unregister = await register(advertisedName, (server.address() as AddressInfo).port);
  // Exit handlers can't wait for anything; the removal is synchronous, so it still works there.
  process.once('exit', unregister);

  return {
    nativeUnpremultiply: true,
    connections: () => receivers.size,
    sourcename: () => advertisedName,
    video: async (frame) => {
      const waiting = [...receivers].filter(
        ([, { pictures, bandwidth }]) => bandwidth !== undefined && pictures < MAX_PICTURES_ON_THE_WAY,
      );
      if (waiting.length === 0) {
        // the system takes its time to give 8 MB: they are there before the first receiver is
        if (spare.length === 0) setImmediate(() => spare.push(tightCopy(frame, spare)));
        return;
      }
      // A picture that is 640 wide or less goes out in full to everybody, so nothing is ever
      // enlarged.
      const wantsLess = ([, { bandwidth }]: (typeof waiting)[number]) =>
        bandwidth === BANDWIDTH_LOWEST && frame.xres > SMALL_WIDTH;
      const [small, full] = [waiting.filter(wantsLess), waiting.filter((receiver) => !wantsLess(receiver))];
      if (small.length > 0) deliver(small, smallOf(frame), () => {});
      if (full.length > 0) {
        // The copy is made before the promise is returned. Removing the premultiplied alpha later
        // changes this copy and not the caller's picture.
        const picture = { ...frame, data: tightCopy(frame, spare) };
        deliver(full, picture, () => spare.push(picture.data));
      }
    },
    audio: async (frame) => {
      if (receivers.size === 0) return;
      // Head and samples go out as one block that all receivers share. Sound doesn't wait for the
      // bandwidth byte, unlike pictures.
      const block = Buffer.concat([headOf(describeAudio(frame), frame.data.length), frame.data]);
      for (const socket of receivers.keys()) {
        if (socket.writableLength < MAX_BYTES_BEHIND) socket.write(block);
      }
    },
    destroy: async () => {
      process.off('exit', unregister);
      // The entry goes first, so that nobody finds a source that is closing. The server ends only
      // when its sockets are gone, hence the loop after it.
      unregister();
      server.close();
      for (const socket of receivers.keys()) socket.destroy();
    },
  };
}

/** Writes a tight picture of the sender's own, which is free again when everybody has it. */
function deliver(receivers: [Socket, Receiver][], picture: NativeVideoFrame, free: () => void): void {
  const { data, unpremultiplyAlpha } = picture;
  // Works in place and before the first write, so all receivers read the same finished bytes.
  if (unpremultiplyAlpha) unpremultiplyBgra(data);
  const head = headOf(describeVideo(picture), data.length);
  // With three receivers the memory is free at the third callback, whichever is slowest. Giving it
  // back earlier would let the next picture overwrite one that is still being sent.
  let reading = receivers.length;
  for (const [socket, receiver] of receivers) {
    receiver.pictures += 1;
    // Corked, so that head and picture leave together and not as a tiny packet followed by a large
    // one.
    socket.cork();
    socket.write(head);
    socket.write(data, () => {
      receiver.pictures -= 1;
      reading -= 1;
      if (reading === 0) free();
    });
    socket.uncork();
  }
}

function smallOf(frame: NativeVideoFrame): NativeVideoFrame {
  const { xres, yres, lineStrideBytes, data } = frame;
  // Padded rows, or a start that is off a four-byte boundary, take the way over a tight copy.
  const isTight = lineStrideBytes === xres * 4 && data.byteOffset % 4 === 0;
  const pixels = isTight ? data.subarray(0, xres * yres * 4) : tightCopy(frame, []);
  // 1920 × 1080 becomes 640 × 360. A very flat picture still keeps one line: 3000 × 2 would round
  // to 0.
  const to = { width: SMALL_WIDTH, height: Math.max(1, Math.round((SMALL_WIDTH * yres) / xres)) };
  const scaled = scaleBgra(pixels, { width: xres, height: yres }, to);
  return { ...frame, xres: to.width, yres: to.height, lineStrideBytes: to.width * 4, data: scaled };
}

/** Named like sources on a network, computer first; a second one of the same name gets a number. */
function freeName(name: string): string {
  const taken = new Set(sources().map((source) => source.name));
  for (let number = 1; ; number += 1) {
    // On a computer called studio, `Main` becomes `STUDIO (Main)`, and the next one `STUDIO (Main
    // 2)`.
    const full = `${hostname().toUpperCase()} (${number === 1 ? name : `${name} ${number}`})`;
    if (!taken.has(full)) return full;
  }
}

/** The caller's memory is its own again when `video` has ended, while slow receivers still read theirs. */
function tightCopy({ xres, yres, lineStrideBytes, data }: NativeVideoFrame, spare: Buffer[]): Buffer {
  const row = xres * 4;
  const known = spare.pop();
  // After a change of size the old memory doesn't fit and is dropped. New memory isn't cleared,
  // since the copy fills it.
  const picture = known?.length === row * yres ? known : Buffer.allocUnsafeSlow(row * yres);
  // Padding at the end of lines is left out: 100 pixels with a stride of 512 are read from byte
  // 512 for the second line and written to byte 400.
  if (lineStrideBytes === row) data.copy(picture);
  else for (let y = 0; y < yres; y += 1) data.copy(picture, y * row, y * lineStrideBytes, y * lineStrideBytes + row);
  return picture;
}

/**
 * The stride isn't told, because the rows on the wire are tight and the receiver works it out from
 * the width.
 */
function describeVideo(frame: NativeVideoFrame): Description {
  const { xres, yres, frameRateN, frameRateD, pictureAspectRatio, frameFormatType } = frame;
  // JSON can't hold a bigint, so it travels as text and the receiver turns it back.
  const timecode = String(frame.timecode);
  return { type: 'video', xres, yres, frameRateN, frameRateD, pictureAspectRatio, frameFormatType, timecode };
}

function describeAudio(frame: NativeAudioFrame): Description {
  return {
    type: 'audio',
    sampleRate: frame.sampleRate,
    channels: frame.noChannels,
    samples: frame.noSamples,
    stride: frame.channelStrideBytes,
    timecode: String(frame.timecode),
  };
}

/** The four bytes "BGRA" and "FLTp" as numbers: how NDI names a frame's layout. */
export const FOURCC_BGRA = 1095911234;
export const FOURCC_FLTP = 1884572742;
export const FRAME_TYPE_PROGRESSIVE = 1;

/** A picture that waits in memory that both processes see, instead of travelling in the message. */
export interface SharedPicture {
  slot: number;
  length: number;
  /** Counts an output's pictures: one that goes out again has the same number. */
  version: number;
}

export const isShared = (data: Uint8Array | SharedPicture): data is SharedPicture =>
  typeof data === 'object' && data !== null && 'slot' in data;

/** How the bytes of a picture are to be read, the same in messages and in native calls. */
export interface PictureLayout {
  xres: number;
  yres: number;
  frameRateN: number;
  frameRateD: number;
  fourCC: number;
  pictureAspectRatio: number;
  frameFormatType: number;
  lineStrideBytes: number;
}

export interface NdiVideoFrame extends PictureLayout {
  /** 100 ns since the epoch, as text: the number is beyond what a real number holds exactly. */
  timecode: string;
  data: Uint8Array | SharedPicture;
}

export interface NdiAudioFrame {
  sampleRate: number;
  noChannels: number;
  noSamples: number;
  channelStrideBytes: number;
  fourCC: number;
  timecode: string;
  data: Uint8Array;
}

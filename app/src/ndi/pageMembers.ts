import type { BridgeLink } from '../platform/DesktopPlatform.ts';

/** The page has these; the server's compiler doesn't know them. */
interface Surface {
  canvas: { width: number; height: number };
  drawImage(picture: object, x: number, y: number): void;
  getImageData(x: number, y: number, width: number, height: number): { data: Uint8Array<ArrayBuffer> };
}
declare const createImageBitmap: (content: Blob) => Promise<{ close(): void }>;
declare const OffscreenCanvas: new (
  width: number,
  height: number,
) => { getContext(kind: '2d', options: { willReadFrequently: boolean }): Surface };

/**
 * What operator pages reach the outputs and the broadcast through: members of `torvaDesktop`. It runs inside the
 * page, so it holds everything it uses.
 */
export function outputMembers(link: BridgeLink): Record<string, (...values: never[]) => unknown> {
  type Listener = (payload: unknown) => void;
  interface Frame {
    sequence: number;
  }
  interface PackedPreview extends Frame {
    frame: Uint8Array<ArrayBuffer>;
  }
  interface PackedLiveInput extends Frame {
    xres: number;
    yres: number;
    data: Uint8Array<ArrayBuffer>;
  }
  const request =
    (channel: string) =>
    (...values: unknown[]) =>
      link.request(channel, ...values);
  const subscription = (channel: string) => (listener: Listener) =>
    typeof listener === 'function' ? link.on(channel, (payload) => listener(payload)) : () => {};
  /** Pictures come packed. Each is shown after the one before, and acknowledged however that ended. */
  const pictures =
    <Packed extends Frame>(channel: string, ack: string, unpack: (packed: Packed) => Promise<Packed>) =>
    (listener: Listener) => {
      if (typeof listener !== 'function') return () => {};
      let listening = true;
      let shown = Promise.resolve();
      const end = link.on(channel, (payload) => {
        const packed = payload as Packed;
        const unpacking = unpack(packed);
        shown = shown
          .catch(() => {})
          .then(async () => {
            try {
              const frame = await unpacking;
              if (listening) listener(frame);
            } finally {
              if (Number.isInteger(packed.sequence)) link.send(ack, packed.sequence);
            }
          });
      });
      return () => {
        listening = false;
        end();
      };
    };
  const inflated = async (preview: PackedPreview) => {
    const content = new Blob([preview.frame]).stream();
    const bytes = await new Response(content.pipeThrough(new DecompressionStream('deflate-raw'))).arrayBuffer();
    return { ...preview, frame: new Uint8Array(bytes) };
  };
  let surface: Surface | null = null;
  const decoded = async (live: PackedLiveInput) => {
    const { xres, yres, data } = live;
    if (data.length === 0) return live;
    const picture = await createImageBitmap(new Blob([data]));
    if (surface?.canvas.width !== xres || surface.canvas.height !== yres) {
      surface = new OffscreenCanvas(xres, yres).getContext('2d', { willReadFrequently: true });
    }
    surface.drawImage(picture, 0, 0);
    picture.close();
    return { ...live, data: surface.getImageData(0, 0, xres, yres).data };
  };
  const bytesOf = (samples: unknown) => {
    if (ArrayBuffer.isView(samples)) return new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
    return samples instanceof ArrayBuffer ? new Uint8Array(samples.slice(0)) : new Uint8Array();
  };
  return {
    getNdiStatus: request('ndi:get-status'),
    setNdiLocalAudioEnabled: (enabled: unknown) => link.request('ndi:set-local-audio-enabled', enabled === true),
    setNdiBufferSettings: request('ndi:set-buffer-settings'),
    configureNdiMicrophone: request('ndi:microphone-configure'),
    setNdiMicrophoneControls: request('ndi:microphone-controls'),
    setNdiOutputAudioControls: request('ndi:output-audio-controls'),
    stopNdiMicrophone: request('ndi:microphone-stop'),
    controlNdiMusic: request('ndi:music-control'),
    controlNdiTestPattern: request('ndi:test-pattern-control'),
    sendNdiMicrophoneAudio: (packet: Record<string, unknown> = {}) =>
      link.send('ndi:microphone-audio', {
        outputId: String(packet.outputId ?? ''),
        inputId: String(packet.inputId || 'default'),
        sampleRate: Number(packet.sampleRate),
        channels: Number(packet.channels),
        data: bytesOf(packet.samples),
      }),
    listNdiSources: request('ndi:list-sources'),
    refreshNdiSources: request('ndi:refresh-sources'),
    onNdiStatus: subscription('ndi:status'),
    onNdiSources: subscription('ndi:sources'),
    startNdiLiveInput: request('ndi:start-live-input'),
    stopNdiLiveInput: request('ndi:stop-live-input'),
    onNdiFrame: pictures('ndi:frame', 'ndi:ack-frame', decoded),
    onNdiMediaStarted: subscription('ndi:media-started'),
    startRenderPreview: request('ndi:start-render-preview'),
    stopRenderPreview: request('ndi:stop-render-preview'),
    onRenderPreviewFrame: pictures('ndi:render-preview-frame', 'ndi:render-preview-ack', inflated),
    getRtmpConfig: request('rtmp:get-config'),
    getRtmpStatus: request('rtmp:get-status'),
    listRtmpProfiles: request('rtmp:list-profiles'),
    createRtmpProfile: request('rtmp:create-profile'),
    selectRtmpProfile: request('rtmp:select-profile'),
    deleteRtmpProfile: request('rtmp:delete-profile'),
    saveRtmpConfig: request('rtmp:save-config'),
    connectRtmp: request('rtmp:connect'),
    disconnectRtmp: request('rtmp:disconnect'),
    onRtmpStatus: subscription('rtmp:status'),
  };
}

import type { BridgeLink } from '../platform/DesktopPlatform.ts';

/**
 * What operator pages reach the outputs and the broadcast through: members of `torvaDesktop`. It runs inside the
 * page, so it holds everything it uses.
 */
export function outputMembers(link: BridgeLink): Record<string, (...values: never[]) => unknown> {
  type Listener = (payload: unknown) => void;
  interface PackedFrame {
    sequence: number;
    frame: Uint8Array;
  }
  const request =
    (channel: string) =>
    (...values: unknown[]) =>
      link.request(channel, ...values);
  const subscription = (channel: string) => (listener: Listener) =>
    typeof listener === 'function' ? link.on(channel, (payload) => listener(payload)) : () => {};
  const unpacked = async (bytes: Uint8Array) => {
    const content = new Blob([bytes as Uint8Array<ArrayBuffer>]).stream();
    return new Uint8Array(
      await new Response(content.pipeThrough(new DecompressionStream('deflate-raw'))).arrayBuffer(),
    );
  };
  /** Pictures come packed. Each is shown after the one before, and acknowledged however that ended. */
  const onRenderPreviewFrame = (listener: Listener) => {
    if (typeof listener !== 'function') return () => {};
    let listening = true;
    let shown = Promise.resolve();
    const end = link.on('ndi:render-preview-frame', (payload) => {
      const packed = payload as PackedFrame;
      const unpacking = unpacked(packed.frame);
      shown = shown
        .catch(() => {})
        .then(async () => {
          const frame = await unpacking;
          try {
            if (listening) listener({ ...packed, frame });
          } finally {
            link.send('ndi:render-preview-ack', packed.sequence);
          }
        });
    });
    return () => {
      listening = false;
      end();
    };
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
    onNdiMediaStarted: subscription('ndi:media-started'),
    startRenderPreview: request('ndi:start-render-preview'),
    stopRenderPreview: request('ndi:stop-render-preview'),
    onRenderPreviewFrame,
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

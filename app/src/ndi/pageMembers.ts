import type { BridgeLink } from '../platform/DesktopPlatform.ts';

/**
 * What operator pages reach the outputs and the broadcast through: members of `torvaDesktop`. It runs inside the
 * page, so it holds everything it uses.
 */
export function outputMembers(link: BridgeLink): Record<string, (...values: never[]) => unknown> {
  type Listener = (payload: { sequence?: unknown }) => void;
  const request =
    (channel: string) =>
    (...values: unknown[]) =>
      link.request(channel, ...values);
  /** With a second channel every frame is acknowledged once the page is done with it, however that ended. */
  const subscription = (channel: string, acknowledge?: string) => (listener: Listener) => {
    if (typeof listener !== 'function') return () => {};
    return link.on(channel, (payload) => {
      const frame = payload as { sequence?: unknown };
      try {
        listener(frame);
      } finally {
        if (acknowledge && Number.isInteger(frame?.sequence)) link.send(acknowledge, frame.sequence);
      }
    });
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
    onRenderPreviewFrame: subscription('ndi:render-preview-frame', 'ndi:render-preview-ack'),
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

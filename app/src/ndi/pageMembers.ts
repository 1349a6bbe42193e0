/*
 * Pairs the names that pages call with the channels of the main process, all by way of the link
 * that is passed in. Most members are made by the link from a channel name alone; two are written
 * out because they change the page's values before these leave. The imports are types only and
 * vanish at run time: a value imported here would not be there once the function runs inside the
 * page.
 */
import type { BridgeLink } from '../../shared/desktop.ts';
import type { MicrophonePacket } from '../../shared/outputs.ts';

/**
 * What operator pages reach the outputs and the broadcast through: members of `torvaDesktop`. It runs inside the
 * page, so it holds everything it uses.
 */
export function outputMembers(link: BridgeLink) {
  return {
    getNdiStatus: link.asking('ndi:get-status'),
    // Only a real `true` switches it on: 1 or 'true' arrive as false.
    setNdiLocalAudioEnabled: (enabled: boolean) => link.request('ndi:set-local-audio-enabled', enabled === true),
    setNdiBufferSettings: link.asking('ndi:set-buffer-settings'),
    configureNdiMicrophone: link.asking('ndi:microphone-configure'),
    setNdiMicrophoneControls: link.asking('ndi:microphone-controls'),
    setNdiOutputAudioControls: link.asking('ndi:output-audio-controls'),
    stopNdiMicrophone: link.asking('ndi:microphone-stop'),
    controlNdiMusic: link.asking('ndi:music-control'),
    controlNdiTestPattern: link.asking('ndi:test-pattern-control'),
    // The page's `samples` travel as `data`, the name that the packet has on the other side; the
    // other fields go along unchanged.
    sendNdiMicrophoneAudio: ({ samples, ...packet }: Omit<MicrophonePacket, 'data'> & { samples: Float32Array }) =>
      link.send('ndi:microphone-audio', { ...packet, data: samples }),
    listNdiSources: link.asking('ndi:list-sources'),
    refreshNdiSources: link.asking('ndi:refresh-sources'),
    onNdiStatus: link.hearing('ndi:status'),
    onNdiSources: link.hearing('ndi:sources'),
    startNdiLiveInput: link.asking('ndi:start-live-input'),
    stopNdiLiveInput: link.asking('ndi:stop-live-input'),
    onNdiMediaStarted: link.hearing('ndi:media-started'),
    startRenderPreview: link.asking('ndi:start-render-preview'),
    stopRenderPreview: link.asking('ndi:stop-render-preview'),
    getRtmpConfig: link.asking('rtmp:get-config'),
    getRtmpStatus: link.asking('rtmp:get-status'),
    listRtmpProfiles: link.asking('rtmp:list-profiles'),
    createRtmpProfile: link.asking('rtmp:create-profile'),
    selectRtmpProfile: link.asking('rtmp:select-profile'),
    deleteRtmpProfile: link.asking('rtmp:delete-profile'),
    saveRtmpConfig: link.asking('rtmp:save-config'),
    connectRtmp: link.asking('rtmp:connect'),
    disconnectRtmp: link.asking('rtmp:disconnect'),
    onRtmpStatus: link.hearing('rtmp:status'),
  };
}

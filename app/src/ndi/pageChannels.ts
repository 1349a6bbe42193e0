/*
 * Connects the channels of the pages to the engine's service, the live input and the previews. A
 * request passes the sender check, in some cases waits until the outputs are started, and then
 * hands its values to the matching method, whose result is the page's answer. One-way messages
 * have no answer to carry an error, so what a refused sender sends is dropped. The service is
 * looked up with each call, and nothing is kept here between calls.
 */
import type { DesktopRequests } from '../../shared/desktop.ts';
import type { Answer, Sender } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import type { DesktopShell } from './desktopShell.ts';
import type { LiveInputBridge } from './liveInput/LiveInputBridge.ts';
import type { NdiService } from './NdiService.ts';
import type { RenderPreviews } from './pictures/RenderPreviews.ts';

interface Outputs {
  /** Made when it is first asked for. */
  service(): NdiService;
  /** Null until then. */
  running(): NdiService | null;
  ensureStarted(): Promise<unknown>;
  readonly liveInput: LiveInputBridge;
  readonly previews: RenderPreviews;
}

/** Opens the channels that the pages reach the outputs through. Each checks its sender first. */
export function openPageChannels(shell: DesktopShell, outputs: Outputs): void {
  const { platform } = shell;
  // The two functions are called without their object from here on, so they must not rely on
  // `this`.
  const { service, running, liveInput, previews } = outputs;
  const guard = (from: Sender) => shell.assertTrustedNdiIpc(from);
  const isTrusted = (from: Sender) => {
    try {
      guard(from);
      return true;
    } catch {
      return false;
    }
  };
  const request = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
    platform.handle(channel, (from, ...values) => {
      guard(from);
      return answer(...values);
    });
  /** These need running outputs, and start them. */
  const startedRequest = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
    request(channel, async (...values) => {
      // If the start fails, the answer isn't run and the request fails.
      await outputs.ensureStarted();
      return answer(...values);
    });

  request('ndi:get-status', () => service().getStatus());
  request('ndi:set-local-audio-enabled', (enabled) => service().setLocalAudioEnabled(enabled));
  request('ndi:set-buffer-settings', (settings) => service().setBufferSettings(settings ?? {}));
  startedRequest('ndi:microphone-configure', (config) => service().configureMicrophone(config ?? {}));
  request('ndi:microphone-controls', (controls) => service().setMicrophoneControls(controls ?? {}));
  request('ndi:output-audio-controls', (controls) => service().setOutputAudioControls(controls ?? {}));
  request('ndi:microphone-stop', (target) => service().stopMicrophone(target));
  startedRequest('ndi:music-control', (command) => service().handleMusicAudioCommand(command ?? {}));
  startedRequest('ndi:test-pattern-control', (command) => service().handleTestPatternCommand(command ?? {}));
  request('ndi:list-sources', () => service().listSources());
  startedRequest('ndi:refresh-sources', () => service().refresh(1500));
  request('ndi:start-live-input', (source) => liveInput.start(source));
  // Asks `running` rather than `service`, so that a stop doesn't make a service just to find
  // nothing to stop.
  request('ndi:stop-live-input', () => (running() ? liveInput.stop() : { state: 'idle', source: null }));
  // The start is handed over instead of awaited here: the preview is registered first, so a stop
  // that comes during the start removes it and no subscription follows.
  request('ndi:start-render-preview', (output) => previews.start(output, outputs.ensureStarted));

  platform.listen('ndi:ack-frame', (from, sequence) => isTrusted(from) && liveInput.acknowledged(sequence));
  platform.listen('ndi:microphone-audio', (from, packet) => {
    try {
      guard(from);
      // Sound neither makes the service nor starts it: packets that come before the start are
      // dropped.
      if (running()?.getStatus().started) running()!.pushMicrophoneAudio(packet ?? {});
    } catch (error) {
      shell.log.warn('[NDI] Rejected microphone audio packet', { message: messageOf(error) });
    }
  });
  // Not made with `request`, since a refused sender gets a plain answer here and not an error.
  platform.handle('ndi:stop-render-preview', (from, outputId) =>
    isTrusted(from) ? previews.stop(outputId) : { stopped: false },
  );
  // the preview keeps its own pace: that a page has drawn a frame changes nothing
  platform.listen('ndi:render-preview-ack', () => {});
}

import type { PaintedPage } from '../../platform/DesktopPlatform.ts';
import { codeOf, messageOf, ServiceError } from '../../utils/errors.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { areaOf } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { testPatternForPage } from '../testPattern.ts';
import { capturePaint } from './capture.ts';
import { applyCaptureFrameRate } from './pacing.ts';
import { readPageLine } from './pageDiagnostics.ts';

/** A page that has worked for so long is opened again at once; one that fails soon may fail again. */
const WORKING_MS = 10_000;
const RESTART_DELAY_MS = { afterWork: 200, afterFailure: 1000 };
/** By then a page that has loaded shows what is on air. */
const SHOWING_MS = 1500;

/** Opens the page of an output out of sight, and waits until it has loaded. */
export async function createRenderWindow(core: EngineCore, output: NdiOutput): Promise<void> {
  if (!output.active || core.stopping || !core.session) return;
  dropWindow(output);
  const { width, height, pace } = output;
  const page = core.platform.openPaintedPage({
    width,
    height,
    fps: pace.setRate,
    cameraOrigins: [new URL(originFor(core, output)).origin],
  });
  output.window = page;
  output.windowOpenedAt = clockNow();
  output.picture.stand();
  output.renderReady = false;
  output.responsive = true;
  applyCaptureFrameRate(core, output, true);
  page.setAudible(core.localAudioEnabled);
  hear(core, output, page);
  try {
    await page.load(renderUrl(core, output));
  } catch (error) {
    // a page that was replaced while it loaded is nobody's loss
    if (output.window === page) throw error;
  }
}

/** Events of a page that was replaced, or of a stopped output, change nothing any more. */
function hear(core: EngineCore, output: NdiOutput, page: PaintedPage): void {
  const isCurrent = () => output.active && output.window === page;
  const whileCurrent =
    <Event extends unknown[]>(react: (...event: Event) => void) =>
    (...event: Event) => {
      if (isCurrent()) react(...event);
    };
  const failed = (message: string, code: string) => {
    output.renderReady = false;
    core.recordOutputError(output, new Error(message), code);
    scheduleRestart(core, output);
  };
  const responds = (responsive: boolean) => () => {
    output.responsive = responsive;
    core.emitStatus();
  };
  page.on(
    'paint',
    whileCurrent((bitmap) => capturePaint(core, output, bitmap)),
  );
  page.on(
    'console',
    whileCurrent((line) => readPageLine(core, output, line)),
  );
  page.on(
    'loaded',
    whileCurrent(() => pageLoaded(core, output)),
  );
  page.on(
    'load-failed',
    whileCurrent(({ code, description }) =>
      failed(`Render page failed to load (${code}): ${description}`, 'NDI_RENDER_LOAD_FAILED'),
    ),
  );
  // also a page that has painted nothing for too long: `HiddenPage` gives it up
  page.on(
    'gone',
    whileCurrent(({ reason }) => failed(`NDI render process exited: ${reason}`, 'NDI_RENDER_PROCESS_GONE')),
  );
  page.on(
    'picture-missing',
    whileCurrent((url) => reportMissingPicture(core, output, url)),
  );
  page.on('unresponsive', whileCurrent(responds(false)));
  page.on('responsive', whileCurrent(responds(true)));
  page.on('closed', () => {
    if (output.window !== page) return;
    output.window = null;
    output.renderReady = false;
    scheduleRestart(core, output);
  });
}

function reportMissingPicture(core: EngineCore, output: NdiOutput, url: string): void {
  core.diagnose({
    level: 'warning',
    area: areaOf(output.id),
    code: 'RENDER_PICTURE_MISSING',
    title: 'A picture is missing on the output',
    message: `${url} comes from another computer, and the output shows nothing from there.`,
    suggestion: 'Put the picture into the template, or upload it as a logo.',
    details: { output: output.id },
  });
}

/** A browser opens six connections to a host: under a name of its own, an output doesn't wait for the other's clips. */
function originFor(core: EngineCore, output: NdiOutput): string {
  const { serverBaseUrl } = core.session!;
  return output.id === 'render2' ? serverBaseUrl.replace('//127.0.0.1', '//localhost') : serverBaseUrl;
}

function renderUrl(core: EngineCore, output: NdiOutput): string {
  const { renderToken } = core.session!;
  return `${originFor(core, output)}${output.route.replace('{renderToken}', encodeURIComponent(renderToken))}?ndi=1`;
}

function pageLoaded(core: EngineCore, output: NdiOutput): void {
  output.picture.standAtMost(SHOWING_MS);
  output.renderReady = true;
  core.clearOutputError(output);
  applyTestPatternToRender(core, output);
  core.emitStatus();
}

export function applyTestPatternToRender(core: EngineCore, output: NdiOutput): void {
  if (!output.window || output.window.destroyed || !output.renderReady) return;
  const pattern = JSON.stringify(testPatternForPage(output));
  output.window.run(`void globalThis.__torvaSetTestPattern?.(${pattern})`).catch((error: Error) => {
    core.logger.warn?.(`[NDI] Could not update test pattern on ${output.id}: ${error.message}`);
  });
}

/** A page that failed is opened again, for as long as it takes. */
function scheduleRestart(core: EngineCore, output: NdiOutput): void {
  if (!output.active || core.stopping || output.restartTimer) return;
  const hasWorked = clockNow() - output.windowOpenedAt > WORKING_MS;
  output.restartTimer = setTimeout(
    async () => {
      output.restartTimer = undefined;
      try {
        await createRenderWindow(core, output);
      } catch (error) {
        windowFailed(core, output, error, 'NDI_RENDER_RESTART_FAILED');
      }
    },
    RESTART_DELAY_MS[hasWorked ? 'afterWork' : 'afterFailure'],
  ).unref();
}

/** The platform names the address that failed. It holds the account's token, which belongs in no log. */
export function windowFailed(core: EngineCore, output: NdiOutput, error: unknown, code: string): void {
  const message = messageOf(error).replaceAll(encodeURIComponent(core.session!.renderToken), '…');
  core.recordOutputError(output, new ServiceError(message, { code: codeOf(error) ?? code }), code);
  scheduleRestart(core, output);
}

export function dropWindow(output: NdiOutput): void {
  clearTimeout(output.restartTimer);
  output.restartTimer = undefined;
  const page = output.window;
  output.window = null;
  output.renderReady = false;
  if (page && !page.destroyed) page.destroy();
}

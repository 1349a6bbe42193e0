import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { afterEach, mock, test } from 'node:test';
import { ownHome } from '../../../tests/support/ownHome.ts';
import type { DesktopPlatform, DesktopWindow, PageBridge } from '../platform/DesktopPlatform.ts';
import { createGuards } from './guards.ts';
import { getLocalNetworkHost } from './localNetwork.ts';

ownHome();
/**
 * Imported dynamically because static imports are evaluated before any statement here, and so
 * before ownHome() has run.
 */
const { createWindowPolicy } = await import('./policy.ts');
const { isDesktopSignedOut } = await import('./signedOut.ts');

const controller = { destroyed: false } as DesktopWindow;
const popup = { destroyed: false } as DesktopWindow;
const closed = { destroyed: true } as DesktopWindow;
const guards = createGuards({ port: () => 9157, controllerWindow: () => controller });
const local = 'http://127.0.0.1:9157';

// The LAN test sets HOST, and the guards read the local address anew at each call, so it must not
// carry over.
afterEach(() => {
  process.env.HOST = '';
});

test('each privileged request is for its own pages only', () => {
  // The second member names the rules that should let the sender pass, in the order of `rules`. A
  // different port, scheme or window is enough to fail, while the case of the host is not, since
  // parsing the address lowers it. The closed window fails whatever its page is.
  const senders: [from: [DesktopWindow, string], trusted: string][] = [
    [[controller, `${local}/controller`], 'controller ndi export'],
    [[controller, 'http://LOCALHOST:9157/controller'], 'controller ndi export'],
    [[controller, 'http://127.0.0.1:9156/controller'], ''],
    [[controller, 'https://127.0.0.1:9157/controller'], ''],
    [[controller, 'file:///app/web/sign-in.html'], ''],
    [[controller, ''], ''],
    [[popup, `${local}/controller`], ''],
    [[popup, `${local}/audio-mixer.html?x=1`], 'ndi'],
    [[popup, `${local}/export-render.html`], 'export'],
    [[popup, 'http://example.org:9157/audio-mixer.html'], ''],
    [[closed, `${local}/music-player.html`], ''],
  ];
  const rules = {
    controller: guards.assertTrustedLocalControllerIpc,
    ndi: guards.assertTrustedNdiIpc,
    export: guards.assertTrustedExportRendererIpc,
  };
  for (const [[window, url], expected] of senders) {
    // The rules answer by throwing or not; this turns that into a boolean.
    const passes = (rule: (typeof rules)['ndi']) => {
      try {
        rule({ window, url });
        return true;
      } catch {
        return false;
      }
    };
    const trusted = Object.entries(rules).flatMap(([name, rule]) => (passes(rule) ? [name] : []));
    assert.equal(trusted.join(' '), expected, url);
  }
  assert.throws(() => guards.assertTrustedNdiIpc({ window: popup, url: '' }), { code: 'NDI_UNTRUSTED_IPC' });
});

test('the LAN address is a configured one, else a private one, else any, else this computer', () => {
  const found = (...addresses: string[]) =>
    getLocalNetworkHost((() => ({
      eth0: addresses.map((address) => ({ address, family: 'IPv4', internal: false })),
    })) as unknown as Parameters<typeof getLocalNetworkHost>[0]);
  assert.equal(found('169.254.3.4', '172.32.0.5', '172.20.1.9'), '172.20.1.9');
  assert.equal(found('169.254.3.4', '172.32.0.5'), '172.32.0.5');
  assert.equal(found('169.254.3.4'), '127.0.0.1');
  process.env.HOST = '192.168.7.7';
  assert.equal(found('10.0.0.1'), '192.168.7.7');
  // The guards were created before HOST changed and still accept the new address.
  assert.ok(guards.isLocalAppUrl('http://192.168.7.7:9157/'));
});

/** A window that a page has opened, as far as the policy knows it. */
class Opened extends EventEmitter {
  shown = 0;
  loads = 0;
  destroyed = false;
  url = 'about:blank';
  show(): void {
    this.shown++;
  }
  async load(): Promise<void> {
    this.loads++;
  }
  destroy(): void {
    // Emits `closed` itself, so that listeners learn of the end as they would from a real window.
    this.destroyed = true;
    this.emit('closed');
  }
}

test('there is one mixer: it is shown again, loaded again when it dies, and ended with its window', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  let ended = 0;
  const policy = createWindowPolicy({
    platform: {} as DesktopPlatform,
    bridge: {} as PageBridge,
    guards,
    showSignInWindow: async () => {},
    onClosed: { '/audio-mixer.html': () => void ended++ },
  });
  // Gives the callback for the opened window, or undefined when the policy opens none.
  const ask = () => policy.onOpenWindow(`${local}/audio-mixer.html`)?.onOpened as unknown as (window: Opened) => void;
  const [first, second] = [new Opened(), new Opened()];
  // Both requests are granted before either window exists, so the duplicate can only be noticed
  // when the second one reports in.
  const doubleClick = [ask(), ask()];
  doubleClick[0]!(first);
  doubleClick[1]!(second);
  assert.equal(ask(), undefined);
  // The duplicate's end must not count as the end of the mixer, hence 0.
  assert.deepEqual([first.destroyed, first.shown, second.destroyed, ended], [false, 2, true, 0]);

  first.emit('gone');
  // Mocked time lets a pause of up to a second before the reload pass at once.
  mock.timers.tick(1000);
  assert.equal(first.loads, 1);
  first.destroy();
  assert.equal(ended, 1);
  // With the only mixer closed, a new one may be opened.
  assert.ok(ask());
  mock.timers.reset();

  const drawing = new Opened();
  const draw = (address = '') => policy.onOpenWindow(`${local}/ograf-designer.html${address}`);
  draw()!.onOpened!(drawing as unknown as DesktopWindow);
  assert.equal(draw(), null);
  // The same window now stands for another address: asking for the guest graphic finds it open,
  // while the plain address is free again and gets a new window.
  drawing.url = `${local}/ograf-designer.html?graphic=guest`;
  assert.deepEqual(
    [draw('?graphic=guest'), draw()?.title],
    [null, 'Torva Graphics'],
    'once saved, it has another address',
  );
});

test('pages stay at home: the rest goes to the system when it is a web or mail address', () => {
  const opened: string[] = [];
  let signInShown = 0;
  const bridge = {} as PageBridge;
  const policy = createWindowPolicy({
    platform: { openExternal: async (url: string) => void opened.push(url) } as unknown as DesktopPlatform,
    bridge,
    guards,
    showSignInWindow: async () => void signInShown++,
  });
  // Sums up the decision as title and bridge, or null when no window is to open. The bridge shows
  // up for the music player page but not for the ones with the general title.
  const outcome = (url: string) => {
    const window = policy.onOpenWindow(url);
    return window && `${window.title}${window.bridge ? ' with bridge' : ''}`;
  };
  assert.equal(outcome(`${local}/music-player.html?device=2`), 'Torva Music Player with bridge');
  assert.equal(outcome(`${local}/music-player`), 'Torva Graphics');
  assert.equal(outcome(`${local}/studio-planner.html?form=1`), 'Torva Graphics');
  for (const url of [
    'https://example.org/a',
    'mailto:a@example.org',
    'smb://server/share',
    'ms-settings:',
    'nonsense',
  ]) {
    assert.equal(outcome(url), null);
  }
  // Taking the addresses out leaves the list empty for the next check. Of the five, the share, the
  // settings address and the text that is no address were dropped.
  assert.deepEqual(opened.splice(0), ['https://example.org/a', 'mailto:a@example.org']);

  assert.equal(policy.onNavigate(`${local}/prompter`), true);
  assert.equal(policy.onNavigate('https://example.org/b'), false);
  assert.deepEqual(opened.splice(0), ['https://example.org/b']);

  assert.equal(isDesktopSignedOut(), false);
  // Going to the login page is refused, and instead marks the desktop as signed out and shows the
  // sign-in window.
  assert.equal(policy.onNavigate(`${local}/login?next=1`), false);
  assert.equal(isDesktopSignedOut(), true);
  assert.equal(outcome('http://localhost:9157/website/login'), null);
  assert.equal(signInShown, 2);
  // It goes to the system like any web address, so the sign-in count stays at 2 and one address is
  // opened.
  assert.equal(outcome('http://127.0.0.1:9156/login'), null);
  assert.deepEqual([signInShown, opened.length], [2, 1], 'another port is another server');
});

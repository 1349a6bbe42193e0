import type { ChildProcess } from 'node:child_process';
import type { EventEmitter } from 'node:events';
import type { BridgeLink, DesktopEvents, DesktopMessages, DesktopRequests, GuestInput } from '../../shared/desktop.ts';
import type { Sent } from '../../shared/looseValues.ts';

/** What stands under the desktop shell, the NDI engine and the exporter. Only this folder knows browsers. */
export interface DesktopPlatform {
  readonly app: DesktopApp;
  readonly keyStore: KeyStore;
  /** Without a screen everything runs the same, and nobody sees the windows. */
  readonly hasScreen: boolean;

  openWindow(options: WindowOptions): DesktopWindow;
  /** Every window that is still open. */
  windows(): DesktopWindow[];
  /** Nobody sees this page: it is painted into bitmaps, with its transparency. */
  openPaintedPage(options: PaintedPageOptions): PaintedPage;
  /**
   * For pages of the wide web, out of sight and without rights. It asks before every connection, whatever its protocol,
   * with the address that the name stands for.
   */
  openGuestBrowser(mayConnect: (address: string, port: number) => boolean): GuestBrowser;

  /** Answers a request of the page bridge. What it throws reaches the page with its message and code. */
  handle<Channel extends keyof DesktopRequests>(
    channel: Channel,
    answer: (from: Sender, ...values: Parameters<Answer<Channel>>) => ReturnType<Answer<Channel>>,
  ): void;
  /** Takes the one-way messages of a channel. */
  listen<Channel extends keyof DesktopMessages>(
    channel: Channel,
    take: (from: Sender, ...values: AllSent<DesktopMessages[Channel]>) => void,
  ): void;

  /** Null when the operator cancels. */
  chooseFolder(options: { title: string; button: string; start?: string }): Promise<string | null>;
  openExternal(url: string): Promise<void>;
  openFolder(path: string): Promise<void>;

  /**
   * Runs a script in a process of its own, with structured messages both ways. It ends when this process ends,
   * whatever way that is. Name the source file (`new URL('./senderWorker.ts', import.meta.url)`).
   */
  startHelper(script: URL, options: HelperOptions): ChildProcess;
}

/** A page can send anything. */
type AllSent<Values extends unknown[]> = { [Place in keyof Values]: Sent<Values[Place]> };
/** What answers the pages on a channel. */
export type Answer<Channel extends keyof DesktopRequests> = (
  ...values: AllSent<Parameters<DesktopRequests[Channel]>>
) => ReturnType<DesktopRequests[Channel]> | Promise<ReturnType<DesktopRequests[Channel]>>;

export interface HelperOptions {
  name: string;
  env?: NodeJS.ProcessEnv;
  /** Further pipes, on descriptors 3 and up. */
  pipes?: number;
}

export interface AppEvents {
  'second-instance': [commandLine: string[]];
  'all-windows-closed': [];
  /** `hold` stops this quit; somebody has to ask again. */
  'before-quit': [hold: () => void];
  'will-quit': [];
  quit: [exitCode: number];
  'page-gone': [{ reason: string; exitCode?: number; url: string }];
  'child-gone': [{ type: string; reason: string; exitCode?: number; name?: string }];
}

export interface DesktopApp extends EventEmitter<AppEvents> {
  /** False when another process holds the folder; that one has then been handed this command line. */
  lockSingleInstance(folder: string, commandLine: string[]): Promise<boolean>;
  /** Links of this scheme start the command. */
  registerScheme(scheme: string, command: string[]): Promise<void>;
  processMetrics(): Promise<ProcessMetrics[]>;
  quit(exitCode?: number): void;
}

export interface ProcessMetrics {
  pid: number;
  type: string;
  cpuPercent: number | null;
  workingSetKb: number | null;
}

/** The operating system's own store of secrets. Without one nothing may be kept that needs it. */
export interface KeyStore {
  available(): boolean;
  encrypt(text: string): Buffer;
  decrypt(sealed: Buffer): string;
}

export interface PageEvents {
  'load-started': [];
  loaded: [];
  /** Nothing loads any more, whatever came of it: a page, a download, or a link for another program. */
  'load-stopped': [];
  /** The page itself, never one of its frames. `load` fails with the same words. */
  'load-failed': [{ code: string; description: string; url: string }];
  /** One line that the page wrote to its console. */
  console: [line: string];
  unresponsive: [];
  responsive: [];
  /** The page's process ended. */
  gone: [{ reason: string; exitCode?: number }];
  closed: [];
}

interface Page {
  readonly url: string;
  readonly destroyed: boolean;
  /** The page's process; undefined until it has one. */
  readonly pid: number | undefined;
  /** Settles when the page has loaded, fails when it can't. */
  load(url: string): Promise<void>;
  /** Runs a script in the page and gives its plain value. */
  run(script: string): Promise<unknown>;
  destroy(): void;
}

export interface PaintedPageOptions {
  width: number;
  height: number;
  fps: number;
  /** Pages of these origins may use cameras. Nothing else is ever granted to a painted page. */
  cameraOrigins?: string[];
}

export interface PaintedPageEvents extends PageEvents {
  /** Comes when the page changed, at most at its rate. The bitmap belongs to whoever takes it. */
  paint: [Bitmap];
  /** The browser keeps pictures of other origins out of the bitmaps; this one is missing there. */
  'picture-missing': [url: string];
}

/** Has its own storage and zoom, plays media without a gesture, never opens a window, and keeps its full speed. */
export interface PaintedPage extends Page, EventEmitter<PaintedPageEvents> {
  /** What the page shows now. */
  capture(): Promise<Bitmap>;
  setFps(fps: number): void;
  /** Its sound on this computer's speakers; off at first. */
  setAudible(audible: boolean): void;
}

/** It starts with its first page. Its pages know what one of them was told, such as who is signed in there. */
export interface GuestBrowser {
  openPage(options: GuestPageOptions): GuestPage;
  /** Ends its pages and forgets everything. The next page finds it new. */
  close(): void;
}

export interface GuestPageOptions {
  width: number;
  height: number;
  /** Asked before every step of the page to another address, redirects too. */
  onNavigate(url: string): boolean;
}

export interface GuestPageEvents extends PageEvents {
  /** Address or history have changed. */
  navigated: [];
  /** The page asked for a window and got none. */
  'window-refused': [url: string];
  /** The whole browser did, which is no fault of the page. */
  'browser-gone': [];
  /** A JPEG of the page as it changes, while pictures are wanted; none before it has painted something. */
  picture: [jpeg: Buffer];
}

export interface GuestPage extends Page, EventEmitter<GuestPageEvents> {
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** It shows nothing but the browser's own words about a failure; there are no pictures of that. */
  readonly hasFailed: boolean;
  back(): void;
  forward(): void;
  reload(): void;
  /** The last picture comes again when pictures are wanted anew. */
  sendPictures(wanted: boolean, quality: number): void;
  /** What somebody does with mouse and keyboard in a picture of the page. */
  input(input: GuestInput): void;
}

export interface Bitmap {
  readonly width: number;
  readonly height: number;
  /** 8-bit blue, green, red, alpha; colour multiplied by alpha; top row first, no gap between rows. */
  readonly bgra: Buffer;
  /** Lets a painted page use the memory for a later picture. Whoever doesn't call it keeps the bitmap. */
  readonly giveBack?: () => void;
}

export interface WindowOptions {
  width: number;
  height: number;
  title: string;
  /** Hidden until `show` without it. */
  show?: boolean;
  /** At the left edge of the screen instead of its middle. */
  aside?: boolean;
  bridge?: PageBridge;
  /** Decides about a window that the page asks for: none, or one with these settings. */
  onOpenWindow?: (url: string) => PopupOptions | null;
  /** Decides about an address that the page itself goes to. */
  onNavigate?: (url: string) => boolean;
}

export type PopupOptions = Omit<WindowOptions, 'width' | 'height' | 'show'> & {
  width?: number;
  height?: number;
  onOpened?: (window: DesktopWindow) => void;
};

export interface WindowEvents extends PageEvents {
  'ready-to-show': [];
  show: [];
  focus: [];
  blur: [];
  resize: [];
}

export interface DesktopWindow extends Page, EventEmitter<WindowEvents> {
  readonly id: number;
  /** Sends an event to the page's bridge; nothing happens in a page without one. */
  send<Channel extends keyof DesktopEvents>(channel: Channel, ...values: DesktopEvents[Channel]): void;
  /** Brings the window to the front, restored when it was minimised. */
  show(): void;
  maximize(): void;
  /** Pages of these origins may use microphone and camera; every other permission is refused. */
  allowMediaCapture(origins: string[]): Promise<void>;
  /** Puts a text on the clipboard. */
  copyText(text: string): Promise<void>;
  /** Forgets cookies and local storage, those of the other windows too. */
  clearStorage(): Promise<void>;
}

/** An object that the page finds under this name before its own scripts run. */
export interface PageBridge {
  name: string;
  /** Each gives some of its members. They run inside the page: each must hold everything it uses. */
  members: ((link: BridgeLink) => object)[];
}

/** Who sent a bridge message, as the browser knows it and never as the page says. */
export interface Sender {
  readonly window: DesktopWindow;
  /** Address of the frame that sent it. */
  readonly url: string;
}

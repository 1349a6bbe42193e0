/** What the routes below `/api/tricaster-connections/:id` answer about switchers. */

import type { RecordRouteStatus } from './recordLibrary.ts';

export type Destination = 'program' | 'preview';

/** An input that can be cut to Program or Preview (`POST switcher-route`, by its `id`). */
export interface SwitcherInput {
  id: string;
  numericId: number;
  label: string;
  shortLabel: string;
}

/** `GET switcher-capabilities` answers `{ success: true, capabilities }`. */
export type SwitcherCapabilities = TricasterCapabilities | AtemCapabilities;

export interface TricasterCapabilities {
  type: 'tricaster';
  connectionId: number;
  model: string;
  inputs: SwitcherInput[];
  /** What can stand in a layout, as box or behind the boxes. */
  layoutSources: TricasterLayoutSource[];
  /** The M/Es on which a layout can be built. */
  layoutOutputs: LayoutOutput[];
  /** Compositions saved on the switcher. Equal ones, on several M/Es, have an equal `layoutSignature`. */
  pipStates: PipState[];
  destinations: Destination[];
  /** False while the switcher tells nothing: the inputs are then a guess, and no layout can be built. */
  discovered: boolean;
  modelDiscovered: boolean;
  /** Part of what it tells hasn't come: asking again may bring more. */
  isWaitedFor: boolean;
  /** The HTTP status with which it refuses to tell anything, such as 401 for its user and password. */
  refusal?: number;
}

export interface TricasterLayoutSource extends Partial<SwitcherInput> {
  id: string;
  label: string;
  discovered: true;
}

export interface LayoutOutput {
  id: string;
  label: string;
  /** Whether Torva's own layouts can be built on it; saved compositions can be on every output. */
  nativeGeometry: boolean;
  effectMode: boolean;
  effectModeControl: boolean;
}

export interface PipState {
  id: string;
  output: string;
  index: number;
  outputLabel: string;
  recallShortcut: 'load_compbin' | 'load_from_emem';
  label: string;
  thumbnailPath?: string;
  /** Where the page finds its picture; it answers 404 when the switcher has none. */
  thumbnailUrl: string;
  /** The layers that take `input1`, `input2` … of a request; two of them on rows a and b when it says nothing. */
  inputRows?: PresetInputRow[];
  backgroundRow?: string;
  backgroundLayer?: number;
  layoutSignature?: string;
  channelState?: Destination;
}

export interface PresetInputRow {
  row: string;
  layer?: number;
  /** Where it stands, such as "Left" or "Right bottom". */
  label: string;
}

export interface AtemCapabilities {
  type: 'blackmagic_atem';
  connectionId: number;
  model: string;
  inputs: SwitcherInput[];
  layoutSources: AtemLayoutSource[];
  layoutSupport: {
    backend: 'atem-supersource';
    supported: boolean;
    superSourceCount: number;
    outputs: AtemLayoutOutput[];
    /** Why layouts can't be built; empty when they can. */
    reason: string;
  };
  destinations: Destination[];
  discovered: true;
  /** The ids of what is on air and what is next, or empty. A TriCaster tells neither. */
  programInput: string;
  previewInput: string;
}

export interface AtemLayoutSource {
  id: string;
  numericId: number;
  label: string;
  boxAvailable: boolean;
  backgroundAvailable: boolean;
}

export interface AtemLayoutOutput {
  index: number;
  inputId: string;
  boxCount: number;
}

/** The answer of `POST switcher-route`, whose body is `{ inputId, destination }`. */
export interface RouteAnswer {
  success: true;
  type: SwitcherCapabilities['type'];
  connectionId: number;
  input: SwitcherInput;
  destination: Destination;
  /** The command that a TriCaster got. */
  command?: string;
  /** It wasn't sent, or stands there no more: somebody has asked for something newer on this bus. */
  overtaken?: true;
}

/**
 * The answer of `POST visual-layout`, whose body is `{ layout: LayoutRequest | PipStateRequest }`. It comes when the
 * layout stands, after seconds; a failure is `{ success: false, error }` with status 400.
 */
export interface LayoutAnswer {
  success: true;
  type: 'tricaster-layout' | 'atem-layout';
  connectionId: number;
  layout: string;
  destination: Destination;
  /** The layout stands, but the switcher reports it otherwise than asked. */
  warning?: string;
  /** It isn't shown: somebody has asked for something newer on this bus. */
  overtaken?: true;
}

/** The answer of `GET test`; what a source can't tell is missing. A failure is a `SourceFailure`. */
export interface SourceTest {
  success: true;
  /** Whether the source answered well; a TriCaster that refuses the credentials has `status` 401. */
  ok: boolean;
  status?: number;
  sourceType?: string;
  live?: boolean;
  liveText?: string;
  ddrCount?: number;
  clipCount?: number;
  /** Where a folder lies on the desktop's computer. */
  folder?: string;
  model?: string;
  inputCount?: number;
  capabilities?: SwitcherCapabilities;
  /** Of a record library: the address that answered. */
  recordRoute?: RecordRouteStatus;
}

/** What the routes answer when something fails; code and hint are there when the device can't be reached. */
export interface SourceFailure {
  success?: false;
  error: string;
  code?: string;
  hint?: string;
  host?: string;
}

/** `GET streaming-configurations` of a TriCaster: its own stream, which it sends out itself. */
export interface StreamingOverview {
  success: true;
  configurations: unknown[];
  status: StreamingStatus;
  capabilities: {
    readConfigurations: boolean;
    create: boolean;
    update: boolean;
    delete: boolean;
    protocols: string[];
    encodingProfiles: string[];
    selectPreset: true;
    startStop: true;
    encoders: number[];
  };
  notice: string;
}

export interface StreamingStatus {
  available: boolean;
  /** Null when the TriCaster doesn't say. */
  active: boolean | null;
}

/*
 * Turns the state of an ATEM into one plain description: the inputs to cut to, the sources and
 * outputs for a layout of boxes, and what stands on program and preview. The usable SuperSources
 * are worked out first, because they decide both whether layouts are supported and how strictly
 * the layout sources are filtered. Nothing is kept between calls and the state is only read.
 */
import type { AtemState, InputState } from 'atem-connection';
import type {
  AtemCapabilities,
  AtemLayoutOutput,
  AtemLayoutSource,
  SwitcherInput,
} from '../../../../shared/switchers.ts';

type Input = InputState.InputChannel;

/** Kinds of ports, and where an input may stand, as the switcher numbers them. */
const EXTERNAL = 0;
/**
 * The port kinds are compared as whole numbers, but the two places below are single bits of a
 * mask: an availability of 12 holds both 4 and 8, so that input fits as background and as box.
 */
const SUPER_SOURCE = 6;
const EXTERNAL_DIRECT = 7;
const MIX_EFFECT = 128;
const AS_BACKGROUND = 4;
const AS_BOX = 8;

/** The input number under which the first SuperSource can be routed. */
const FIRST_SUPER_SOURCE = 6000;
const LEAST_BOXES = 2;

export function atemCapabilities(state: AtemState, connectionId: number): AtemCapabilities {
  // The state can have gaps, which must go before sorting reads an id. The filter makes a new
  // array, so sorting leaves the state's own order alone.
  const inputs = Object.values(state.inputs)
    .filter((input) => input !== undefined)
    .sort((a, b) => a.inputId - b.inputId);
  const outputs = layoutOutputs(state);
  const supported = outputs.length > 0;
  const model = state.info.productIdentifier;
  // Only the first mix effect is told. Without one both inputs are '', while input 0 stays '0',
  // since ?? replaces only null and undefined.
  const mixEffect = state.video.mixEffects[0];
  return {
    type: 'blackmagic_atem',
    connectionId,
    model: model || 'Blackmagic ATEM',
    inputs: inputs.filter(({ internalPortType: type }) => [EXTERNAL, EXTERNAL_DIRECT].includes(type)).map(cuttable),
    layoutSources: inputs
      .filter(({ internalPortType: type }) => ![SUPER_SOURCE, MIX_EFFECT].includes(type))
      .map(layoutSource)
      .filter(({ boxAvailable, backgroundAvailable }) => !supported || boxAvailable || backgroundAvailable),
    layoutSupport: {
      backend: 'atem-supersource',
      supported,
      superSourceCount: state.info.capabilities?.superSources ?? 0,
      outputs,
      reason: supported
        ? ''
        : `${model || 'This ATEM'} has no available SuperSource. Two independently positioned/cropped boxes require a SuperSource-capable ATEM.`,
    },
    destinations: ['program', 'preview'],
    discovered: true,
    programInput: String(mixEffect?.programInput ?? ''),
    previewInput: String(mixEffect?.previewInput ?? ''),
  };
}

/**
 * An output counts only if it has at least two boxes, its own state, and an input of the
 * SuperSource kind under its number. Index 1 belongs to input 6001 and keeps both numbers even
 * when index 0 is dropped.
 */
function layoutOutputs({ info, video, inputs }: AtemState): AtemLayoutOutput[] {
  const count = info.capabilities?.superSources ?? 0;
  const outputs = Array.from({ length: count }, (_, index) => {
    const boxCount = info.superSources[index]?.boxCount ?? 0;
    return { index, inputId: String(FIRST_SUPER_SOURCE + index), boxCount };
  });
  return outputs.filter(
    ({ index, inputId, boxCount }) =>
      boxCount >= LEAST_BOXES &&
      video.superSources[index] &&
      inputs[Number(inputId)]?.internalPortType === SUPER_SOURCE,
  );
}

function cuttable(input: Input): SwitcherInput {
  const { inputId, longName, shortName } = input;
  return {
    id: String(inputId),
    numericId: inputId,
    label: labelOf(input),
    shortLabel: shortName || longName || `Input ${inputId}`,
  };
}

function layoutSource(input: Input): AtemLayoutSource {
  return {
    id: String(input.inputId),
    numericId: input.inputId,
    label: labelOf(input),
    boxAvailable: (input.sourceAvailability & AS_BOX) !== 0,
    backgroundAvailable: (input.sourceAvailability & AS_BACKGROUND) !== 0,
  };
}

/**
 * Empty names fall through as well: input 7 without names is called 'Input 7'.
 */
const labelOf = ({ inputId, longName, shortName }: Input) => longName || shortName || `Input ${inputId}`;

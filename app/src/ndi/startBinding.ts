import { coded, codeOf, messageOf } from '../utils/errors.ts';
import type { NdiBinding } from './binding.ts';

/** The binding to the NDI runtime that operators install to reach the whole network. */
const PUBLISHED_BINDING = 'grandiose';
const LOOPBACK_BINDING = 'loopback-ndi';

/** Loads a binding and starts its runtime. Without a name: the published one where it is installed, else our own. */
export async function startBinding(name: string): Promise<NdiBinding> {
  const binding = await load(name);
  if (binding.isSupportedCPU?.() === false) {
    throw coded('This CPU is not supported by the NDI runtime', 'NDI_UNSUPPORTED_CPU');
  }
  if (!binding.initialize?.()) {
    throw coded('The native NDI runtime could not initialize', 'NDI_INITIALIZE_FAILED');
  }
  return binding;
}

async function load(name: string): Promise<NdiBinding> {
  if (name === LOOPBACK_BINDING) return import('./loopback-ndi/index.ts') as Promise<NdiBinding>;
  try {
    const loaded = (await import(name || PUBLISHED_BINDING)) as NdiBinding & { default?: NdiBinding };
    return loaded.default ?? loaded;
  } catch (error) {
    if (!['ERR_MODULE_NOT_FOUND', 'MODULE_NOT_FOUND'].includes(codeOf(error) ?? '')) throw error;
    if (!name) return load(LOOPBACK_BINDING);
    throw coded(messageOf(error), 'NDI_MODULE_UNAVAILABLE');
  }
}

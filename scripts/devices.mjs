// Stand-ins for the devices that not everybody has at hand.
import { installPackages } from './setUp.mjs';

installPackages();
const { register } = await import('tsx/esm/api');
register();
await import('../tests/support/devices/index.ts');

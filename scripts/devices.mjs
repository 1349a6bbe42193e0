// Stand-ins for the devices that not everybody has at hand.
import { endWith, npmProcess } from './npmProcess.mjs';
import { installPackages } from './setUp.mjs';

endWith(npmProcess('devices'));
installPackages();
const { register } = await import('tsx/esm/api');
register();
await import('../tests/support/devices/index.ts');

import '../config/environmentFile.ts';
import { enterDesktopShell } from '../config/runtime.ts';
import { isLoopbackHost } from './localNetwork.ts';

// Loaded before everything else: the server reads its settings from this environment when it is loaded.
process.env.TORVA_DESKTOP = 'true';
process.env.PORT ||= '9156';
process.env.APP_DOMAIN ||= 'localhost';
if (isLoopbackHost(process.env.HOST ?? '')) process.env.HOST = '0.0.0.0';
enterDesktopShell();

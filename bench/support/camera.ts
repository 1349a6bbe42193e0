/*
 * Runs the test camera in a process of its own until the parent disconnects.
 */
import { startCamera } from '../../tests/support/devices/camera.ts';

await startCamera();
process.on('disconnect', () => process.exit());

/*
 * Installs the npm packages unless the lock file is unchanged since last time.
 */
import { installPackages } from './setUp.mjs';

installPackages();

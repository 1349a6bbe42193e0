import { whenReady } from './desk/page.ts';

function initializeAdminTeamManager(): void {}

whenReady(initializeAdminTeamManager);

import './teams/invitationLink.ts'; // keeps what the address names, also for who is led to the sign-in page
import { emptyClosedDialogs, offer } from './page.ts';
import { offerDesktopApp, openController } from './workspace/desktopApp.ts';
import { hideChangePasswordModal, showChangePasswordModal, submitChangePassword } from './workspace/password.ts';
import {
  copyRecoveryCode,
  generateRecoveryCode,
  hideRecoveryCodeModal,
  showRecoveryCodeModal,
} from './workspace/recoveryCode.ts';
import { checkAuth, logout } from './workspace/session.ts';

// The account's half of the workspace.
const dashboardManager = {
  checkAuth,
  openController,
  logout,
  showChangePasswordModal,
  hideChangePasswordModal,
  submitChangePassword,
  showRecoveryCodeModal,
  hideRecoveryCodeModal,
  generateRecoveryCode,
  copyRecoveryCode,
};
offer(dashboardManager);
Object.assign(window, { dashboardManager });

emptyClosedDialogs();
checkAuth();
offerDesktopApp();

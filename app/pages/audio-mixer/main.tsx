/*
 * Starts the mixer's page. With a desktop behind it, it first follows engine, microphones,
 * pictures and keys, then draws the mixer; in an ordinary browser it only says where the mixer
 * opens.
 */
import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import '../shared/look/layout.css';
import '../shared/look/outputs.css';
import '../shared/look/sheets.css';
import './mixer.css';
import { desktop } from '../shared/desktop.ts';
import { Mixer } from './Mixer.tsx';
import { askBeforeClosing } from './state/closing.ts';
import { followEngine } from './state/engine.ts';
import { listenToKeys } from './state/keys.ts';
import { followMicrophones } from './state/microphones.ts';
import { followPictures } from './state/pictures.ts';

if (desktop) {
  // Not awaited, so drawing doesn't wait for the engine.
  void followEngine(desktop);
  followMicrophones();
  followPictures();
  listenToKeys();
  askBeforeClosing();
}
createRoot(document.getElementById('mixer')!).render(
  desktop ? (
    <Mixer />
  ) : (
    <p className="elsewhere">The mixer opens from the controller, on the computer with the outputs.</p>
  ),
);

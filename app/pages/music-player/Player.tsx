/*
 * Lays out the music player window and decides which parts it shows. A computer that is a player
 * shows its own list until another one is watched; a window that is no player shows only the
 * remote side and no files to add.
 */
import { desk } from '../controller/state/desk.ts';
import { Clock } from '../shared/parts/Clock.tsx';
import { AllKeys } from './parts/AllKeys.tsx';
import { Ask } from './parts/Ask.tsx';
import { Deck } from './parts/Deck.tsx';
import { Foot } from './parts/Foot.tsx';
import { Heads } from './parts/Heads.tsx';
import { Here } from './parts/Here.tsx';
import { Players } from './parts/Players.tsx';
import { Sounds } from './parts/Sounds.tsx';
import { There } from './parts/There.tsx';
import { isPlayer, network } from './state/network.ts';

/** A rundown for music: what plays on the outputs, what comes next, and what there is to play. */
export function Player() {
  const watched = network.use((state) => state.watched);
  // While the sheet of keys is open, the side column is inert and takes neither presses nor focus.
  const hasKeys = desk.use((state) => state.sheet === 'keys');
  return (
    <>
      <Heads watched={watched} />
      <Clock />
      {isPlayer && !watched ? <Here /> : <There watched={watched} />}
      <section className="side" inert={hasKeys}>
        <Players watched={watched} />
        {isPlayer && <Sounds />}
      </section>
      <Deck />
      <Ask />
      <Foot />
      {hasKeys && <AllKeys />}
    </>
  );
}

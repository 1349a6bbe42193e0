/*
 * Lists the players and lets the operator watch one, pair with it or add one by address. Each line
 * joins the device from the list with its last reported state and a running clock. What a press
 * does depends on the pairing, and the rest of the window follows what watch() chose.
 */
import { type FormEvent, useState } from 'react';
import type { MusicDeviceListItem } from '../../../shared/musicDevices.ts';
import { players, timesOf } from '../../shared/musicPlayers.ts';
import { useSteadyNow } from '../../shared/now.ts';
import { clock } from '../../shared/time.ts';
import { addAddress, isPlayer, network, ownId, pair, watch } from '../state/network.ts';

/** Who plays what: this computer first, then those that are near. */
export function Players({ watched }: { watched: string | null }) {
  const list = players.use((state) => state.list);
  const isOpen = network.use((state) => state.isOpen);
  const own = list.find(({ deviceId }) => deviceId === ownId) ?? { deviceId: ownId, name: '', platform: '' };
  const others = list.filter(({ deviceId }) => deviceId !== ownId);
  return (
    <>
      <ul className="who-plays">
        {isPlayer && <Line device={{ ...own, name: 'This computer' }} isShown={!watched} />}
        {others.map((device) => (
          <Line key={device.deviceId} device={device} isShown={watched === device.deviceId} />
        ))}
      </ul>
      {isOpen && <Join />}
    </>
  );
}

function Line({ device, isShown }: { device: MusicDeviceListItem; isShown: boolean }) {
  const { deviceId, name, platform, network: isFar, paired } = device;
  const isWaiting = network.use((state) => state.waiting.includes(deviceId));
  const state = players.use(({ states }) => states[deviceId]);
  const now = useSteadyNow();
  // Only a player from the network needs pairing; the others can be watched at once.
  const isClosed = isFar && !paired;
  // Undefined without a state, and possibly null with one. The loose comparison below catches
  // both, yet lets 0 through.
  const left = state && timesOf(state, now).left;
  const press = () => {
    // Null stands for this computer, so pressing its own line ends the watching of another. While
    // a request waits, further presses do nothing.
    if (!isClosed) watch(deviceId === ownId ? null : deviceId);
    else if (!isWaiting) pair(deviceId);
  };
  return (
    <li>
      <button type="button" aria-pressed={isShown} onClick={press}>
        <b dir="auto">{name}</b>
        {isClosed ? (
          <span className="link">{isWaiting ? 'Asked' : 'Pair'}</span>
        ) : (
          <time>{left != null && clock(left)}</time>
        )}
        <small dir="auto">
          {isWaiting ? 'Waits until it is allowed there' : isClosed ? platform : saysOf(state?.now)}
        </small>
      </button>
    </li>
  );
}

/**
 * No report yet and a report of no track both read as Quiet.
 */
const saysOf = (now: { name: string; isPaused: boolean } | null | undefined) =>
  now ? (now.isPaused ? `Paused: ${now.name}` : now.name) : 'Quiet';

function Join() {
  const problem = network.use((state) => state.problem);
  const [address, setAddress] = useState('');
  const add = async (event: FormEvent) => {
    // Without this the browser would submit the form and load the page anew.
    event.preventDefault();
    // Blank input is never sent. The field empties only after success, so a refused address stays
    // there to be corrected, with the problem below it.
    if (address.trim() && (await addAddress(address))) setAddress('');
  };
  return (
    <form className="join" onSubmit={add}>
      <input
        className="input"
        aria-label="Address of another player"
        placeholder="Address of another player"
        value={address}
        onChange={({ target }) => setAddress(target.value)}
      />
      <button type="submit" className="button">
        Add
      </button>
      <p className="warn">{problem && `▲ ${problem}`}</p>
    </form>
  );
}

/*
 * Edits one media source, new or stored, and takes a record library through the review of its
 * certificate. The entered values belong to the parent and change through its callback, while the
 * sign-in details stay here until they are stored. Saving stores the source, puts the answer into
 * the form and then tests the connection. During a review the certificate takes the place of the
 * form.
 */
import { type FormEvent, useRef, useState } from 'react';
import { desktop } from '../../../shared/desktop.ts';
import {
  connections,
  deleteConnection,
  type Entered,
  storeConnection,
  testConnection,
} from '../../../shared/media/connections.ts';
import { attempt } from '../../../shared/notices.ts';
import { Certificate } from './Certificate.tsx';
import { type AddressName, addressIn, isReviewed, LibraryAddresses, withApproval } from './LibraryAddresses.tsx';
import { OwnStream } from './OwnStream.tsx';
import { RouteLock } from './RouteLock.tsx';
import { authOf, NOTHING, SignIn } from './SignIn.tsx';
import { SourceField } from './SourceField.tsx';
import { SourceHead } from './SourceHead.tsx';
import { KINDS } from './sourceKinds.ts';

/** What the page of the sources shows. */
export type Open = 'list' | 'add' | Entered;

interface Props {
  entered: Entered;
  /**
   * Also takes a function of what is open now, which store needs because that may have changed
   * during its request.
   */
  change: (entered: Entered | ((now: Open) => Open)) => void;
  back: () => void;
}

/** One source: where it is and how Torva signs in there. */
export function ConnectionForm({ entered, change, back }: Props) {
  const { id, sourceType } = entered;
  const [credentials, setCredentials] = useState(NOTHING);
  const latest = useRef(entered);
  // Set on each render, so that store can see after its request what is entered by then; its own
  // closure holds the older values.
  latest.current = entered;
  const [reviewing, setReviewing] = useState<AddressName | null>(null);
  const stored = connections.use((state) => state.list.find((connection) => connection.id === id));
  const isLibrary = sourceType === 'record_library';
  const isLocked = stored?.recordRoute?.locked ?? false;

  // Three cases follow a successful request. If the form still holds next, the stored connection
  // replaces it. If somebody typed on, their values stay and gain the id, so the next save updates
  // this source instead of adding another. If something else is open, it is left alone.
  const store = async (next: Entered) => {
    const auth = authOf(credentials);
    // Without new sign-in details the auth field is left out altogether, as spreading a falsy
    // value adds nothing.
    const connection = await storeConnection({ ...next, ...(auth && { auth }) });
    if (!connection) return;
    // Details typed during the request are another object and stay in the fields.
    setCredentials((now) => (now === credentials ? NOTHING : now));
    // Somebody may have typed on, or gone to another source.
    change((now) =>
      now === next ? connection : now === latest.current ? { ...latest.current, id: connection.id } : now,
    );
    await testConnection(connection);
  };
  const save = (event: FormEvent) => {
    event.preventDefault();
    void store(entered);
  };
  /** A library that is there already goes on at once. */
  const approve = (fingerprint: string) => {
    // Reviewing is set here, because approve is handed only to the certificate page, which shows
    // while it is.
    const next = withApproval(entered, reviewing!, fingerprint);
    setReviewing(null);
    // Has to come before store, which recognises an untouched form by finding this very object in
    // it. The object is passed on directly, as entered still holds the values without the
    // approval.
    change(next);
    if (stored?.recordRoute) void store(next);
  };
  const forget = async () => {
    await deleteConnection(id!);
    back();
  };
  const pick = async () => {
    const chosen = await attempt('No folder was chosen', () => desktop!.selectMediaFolder());
    // Without a path the form stays as it is. The last part of the path becomes the name only if
    // none was entered: 'D:\Media\Clips' gives 'Clips'. The split takes both kinds of slash.
    if (chosen?.path)
      change({ ...entered, url: chosen.path, name: entered.name || chosen.path.split(/[\\/]/).at(-1)! });
  };
  // Stands after the hooks, whose order must not change. What was typed survives the review, since
  // it is held here and in the parent, not in the fields.
  if (reviewing) {
    const address = addressIn(entered, reviewing);
    return <Certificate address={address} stored={stored} approve={approve} back={() => setReviewing(null)} />;
  }
  // A library needs a reviewed certificate besides name and address; spaces alone don't count as
  // either.
  const isComplete =
    entered.name.trim() !== '' && entered.url.trim() !== '' && (!isLibrary || isReviewed(entered, stored));
  // The stream part goes by the stored source, not the entered one, and its key makes it start
  // afresh when the stored address changes.
  return (
    <>
      <form className="source" onSubmit={save}>
        <SourceHead
          stored={stored}
          title={KINDS[sourceType].title}
          isComplete={isComplete && !isLocked}
          remove={isLocked ? undefined : forget}
          back={back}
        />
        <div className="describe">
          <SourceField
            label="Name"
            value={entered.name}
            change={(name) => change({ ...entered, name })}
            isLocked={isLocked}
          />
          {isLibrary ? (
            <small>{KINDS[sourceType].title}</small>
          ) : (
            <SourceField
              label={sourceType === 'local_folder' ? 'Folder' : 'Address'}
              value={entered.url}
              change={(url) => change({ ...entered, url })}
            />
          )}
          <SignIn sourceType={sourceType} stored={stored} credentials={credentials} change={setCredentials} />
        </div>
        {isLibrary && <LibraryAddresses entered={entered} stored={stored} change={change} review={setReviewing} />}
        {isLibrary && !isReviewed(entered, stored) && <p>Review the certificate of its address, then add it.</p>}
        {stored?.recordRoute?.vpnUrl && <RouteLock id={stored.id} route={stored.recordRoute} />}
        {sourceType === 'local_folder' && desktop && (
          <button type="button" className="button" onClick={pick}>
            Choose a folder…
          </button>
        )}
        {sourceType === 'tricaster' && (
          <button
            type="button"
            className="button"
            aria-pressed={entered.showOnSwitcher}
            onClick={() => change({ ...entered, showOnSwitcher: !entered.showOnSwitcher })}
          >
            Show in the Switcher tab
          </button>
        )}
      </form>
      {stored?.sourceType === 'tricaster' && <OwnStream key={stored.url} connection={stored} />}
    </>
  );
}

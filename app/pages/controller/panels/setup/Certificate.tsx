/*
 * Asks for a server's certificate and shows its fingerprint, so that a person can compare it
 * before approving. The answer or the problem lands in state, and until one of them is there the
 * page says it is waiting. Approving hands the fingerprint to the caller; nothing is stored here.
 */
import './library.css';
import { useEffect, useState } from 'react';
import type { CertificateReview } from '../../../../shared/recordLibrary.ts';
import { wordsOf } from '../../../shared/api.ts';
import { type Connection, reviewCertificate } from '../../../shared/media/connections.ts';

interface Props {
  address: string;
  /**
   * Undefined for a source that is still being added; the review is then asked for without an id.
   */
  stored: Connection | undefined;
  approve: (fingerprint: string) => void;
  back: () => void;
}

/** What a server shows of itself, to be compared with what its administrator reads out. */
export function Certificate({ address, stored, approve, back }: Props) {
  const [review, setReview] = useState<CertificateReview>();
  const [problem, setProblem] = useState('');
  const id = stored?.id;
  useEffect(() => {
    reviewCertificate(address, id).then(setReview, (error) => setProblem(wordsOf(error)));
  }, [address, id]);
  // URL.parse gives null for an address it can't read, and the heading then shows the address as
  // typed.
  return (
    <>
      <div className="line">
        <button type="button" className="link" onClick={back}>
          ‹ {stored?.name ?? 'Back'}
        </button>
        <h3>Certificate of {URL.parse(address)?.host ?? address}</h3>
      </div>
      {problem && <p className="warn">▲ {problem}</p>}
      {!problem && !review && <p>Asking the server…</p>}
      {review?.changed && <p className="warn">▲ It isn’t the one that was approved for this address.</p>}
      {review && <Shown review={review} isLocked={stored?.recordRoute?.locked} approve={approve} />}
    </>
  );
}

interface ShownProps {
  review: CertificateReview;
  /**
   * Undefined counts as not locked.
   */
  isLocked: boolean | undefined;
  approve: (fingerprint: string) => void;
}

function Shown({ review: { fingerprint, matchesApproved }, isLocked, approve }: ShownProps) {
  // The fingerprint is cut into fours for reading aloud: 'A1B2C3D4' becomes A1B2 and C3D4. Only
  // whole groups match, so its length has to be a multiple of four. The uncut string is what gets
  // approved.
  return (
    <>
      <div className="print">
        <div>
          <b>The server now shows:</b>
          <code>
            {fingerprint.match(/.{4}/g)!.map((digits, place) => (
              <span key={place}>{digits}</span>
            ))}
          </code>
        </div>
        {!matchesApproved && (
          <button type="button" className="button go" disabled={isLocked} onClick={() => approve(fingerprint)}>
            Approve
          </button>
        )}
      </div>
      <p>
        {matchesApproved
          ? 'You have approved it.'
          : 'Approve it only if the administrator of the server reads you the same digits. Until then nothing is sent there.'}
      </p>
      {isLocked && !matchesApproved && <p>Unlock the address of this source first.</p>}
    </>
  );
}

import './library.css';
import type { Connection, Entered } from '../../../shared/media/connections.ts';
import { SourceField } from './SourceField.tsx';

/** One of the two addresses of a library, with the certificate that was approved for it. */
export type AddressName = 'url' | 'vpnUrl';

interface Props {
  entered: Entered;
  stored: Connection | undefined;
  change: (entered: Entered) => void;
  review: (which: AddressName) => void;
}

const APPROVALS = { url: 'certificateFingerprint', vpnUrl: 'vpnCertificateFingerprint' } as const;

export const withApproval = (entered: Entered, which: AddressName, fingerprint: string): Entered => ({
  ...entered,
  [APPROVALS[which]]: fingerprint,
});

/** As it was entered, else as it is stored. */
export const addressIn = (entered: Entered, which: AddressName): string =>
  which === 'url' ? entered.url : (entered.vpnUrl ?? entered.recordRoute?.vpnUrl ?? '');

/** Its main address has an approved certificate, or one that this computer may trust. */
export const isReviewed = (entered: Entered, stored: Connection | undefined): boolean =>
  addressIn(entered, 'vpnUrl') !== '' || approvalOf('url', entered, stored) !== 'Not approved';

/** With a second address, certificates that this computer trusts need no approval. */
function approvalOf(which: AddressName, entered: Entered, stored: Connection | undefined): string {
  if (entered[APPROVALS[which]]) return 'Approved';
  const isStored = stored?.recordRoute && addressIn(entered, which) === addressIn(stored, which);
  if (!addressIn(entered, 'vpnUrl')) return isStored ? 'Approved' : 'Not approved';
  return isStored ? '' : 'Must be trusted';
}

/** Where a library is: inside its network, and perhaps also through a VPN. */
export function LibraryAddresses({ entered, stored, change, review }: Props) {
  const isLocked = stored?.recordRoute?.locked;
  const enter = (which: AddressName, text: string) => change(withApproval({ ...entered, [which]: text }, which, ''));
  const line = (which: AddressName, label: string, placeholder: string) => {
    const address = addressIn(entered, which);
    const approval = address.trim() && approvalOf(which, entered, stored);
    return (
      <>
        <SourceField
          label={label}
          placeholder={placeholder}
          value={address}
          change={(text) => enter(which, text)}
          isLocked={isLocked}
        />
        <small className={approval === 'Not approved' ? 'warn' : ''}>{approval}</small>
        {address.trim() ? (
          <button
            type="button"
            className={approval === 'Not approved' ? 'button go' : 'link'}
            onClick={() => review(which)}
          >
            Review certificate
          </button>
        ) : (
          <span />
        )}
      </>
    );
  };
  return (
    <div className="addresses">
      {line('url', 'Address', 'https://…')}
      {line('vpnUrl', 'Second', 'https://… for VPN, if any')}
    </div>
  );
}

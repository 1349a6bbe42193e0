import type { CatalogOrder } from '../../../shared/mediaCatalog.ts';

const ORDERS: Partial<Record<CatalogOrder, string>> = {
  'created-desc': 'Newest',
  'changed-desc': 'Last changed',
  'name-asc': 'Name',
  'length-desc': 'Longest',
  'length-asc': 'Shortest',
};
const FOUND: typeof ORDERS = { relevance: 'Best match', ...ORDERS };

interface Props {
  /** The one that was chosen. */
  order: CatalogOrder | null;
  change: (order: CatalogOrder | null) => void;
  isSearching: boolean;
}

/** Until somebody chooses, the newest files come first, and of those that were searched for the best match. */
export const Order = ({ order, change, isSearching }: Props) => (
  <select
    className="pick"
    aria-label="Order"
    value={order ?? (isSearching ? 'relevance' : 'created-desc')}
    onChange={({ target }) => change(target.value === 'relevance' ? null : (target.value as CatalogOrder))}
  >
    {Object.entries(isSearching ? FOUND : ORDERS).map(([value, label]) => (
      <option key={value} value={value}>
        {label}
      </option>
    ))}
  </select>
);

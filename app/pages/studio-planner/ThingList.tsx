/*
 * Lists the plan's things in the order the store has them; pressing one selects it, which marks it
 * here and brings it up in the form for editing.
 */
import { ICONS } from './icons.ts';
import { planner, select } from './state.ts';

export function ThingList() {
  const { things, selected } = planner.use((state) => state);
  return (
    <ol className="things">
      {things.map(({ id, kind, name }) => {
        const Icon = ICONS[kind];
        return (
          <li key={id}>
            <button type="button" aria-pressed={id === selected} onClick={() => select(id)}>
              <Icon size={16} strokeWidth={1.5} />
              <span dir="auto">{name}</span>
            </button>
          </li>
        );
      })}
    </ol>
  );
}

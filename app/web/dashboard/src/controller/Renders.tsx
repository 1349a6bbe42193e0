import { copyText } from '../../../../pages/shared/desktop.ts';
import { Button } from '../kit/Button.tsx';
import './renders.css';

export const Renders = ({ clearChannels }: { clearChannels(): void }) => (
  <>
    <header>
      <h2>Renders</h2>
      <Button variant="link" size="xs" onClick={clearChannels}>
        Clear All
      </Button>
    </header>
    <Render output={1} />
    <Render output={2} />
  </>
);

/** What the active team has on air, in a page that is silent and tells nobody of itself. */
function Render({ output }: { output: 1 | 2 }) {
  const name = `Render ${output}`;
  const path = `/${output}/`;
  const copyAddress = () => copyText(location.origin + path).catch(() => {});
  return (
    <div className="render">
      <iframe title={name} src={`${path}?preview=1`} tabIndex={-1} />
      <div className="over">
        <p>{name}</p>
        <div>
          <Button variant="secondary" size="xs" onClick={() => open(path)}>
            Open
          </Button>
          <Button variant="secondary" size="xs" onClick={copyAddress}>
            Copy URL
          </Button>
        </div>
      </div>
    </div>
  );
}

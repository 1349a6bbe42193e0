import { useEffect } from 'react';
import { Ask } from './Ask.tsx';
import { ProviderSettings } from './ProviderSettings.tsx';
import { provider, readProvider } from './provider.ts';
import { Turns } from './Turns.tsx';
import './assistant.css';

/** Changes the drawing as it is told, where there is somebody who answers. */
export function AssistantPanel() {
  const { config, absence, isOpen } = provider.use((state) => state);
  useEffect(() => void readProvider(), []);
  if (absence) return <p className="note">{absence}</p>;
  if (!config) return null;
  if (isOpen) return <ProviderSettings config={config} />;
  return (
    <>
      <Turns />
      <Ask model={config.model} />
    </>
  );
}

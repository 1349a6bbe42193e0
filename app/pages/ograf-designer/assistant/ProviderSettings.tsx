/*
 * Edits a copy of the configured provider in local state and hands it to `connect`, which saves
 * and tries it. What comes of that returns through the `provider` store: whether a test runs, the
 * problem, and the list of models. A problem carries an action, and the action decides which field
 * is marked and where the warning stands. What is typed leaves the form only on submit, or when
 * the model field gets the focus and asks for the models of that endpoint.
 */
import { type FormEvent, type ReactNode, useState } from 'react';
import { type AiAction, type AiProviderConfig, GROQ, OPENAI } from '../../../shared/assistant.ts';
import { Line, Sides, Switch } from '../drawing/panel/fields.tsx';
import { closeProvider, connect, forgetKey, listModels, provider } from './provider.ts';

/**
 * The first of a pair is the endpoint itself, so choosing a service also chooses its address;
 * 'own' stands for whatever address is typed.
 */
const SERVICES = [
  [GROQ, 'Groq'],
  [OPENAI, 'OpenAI'],
  ['own', 'Own server'],
] as const;
type Service = (typeof SERVICES)[number][0];

const serviceOf = (endpoint: string): Service => SERVICES.find(([service]) => service === endpoint)?.[0] ?? 'own';

/** Who answers for the assistant, and with which key. */
export function ProviderSettings({ config }: { config: AiProviderConfig }) {
  const { isTesting, problem, models } = provider.use((state) => state);
  const [service, setService] = useState(serviceOf(config.endpoint));
  // With a listed service this default waits unseen until "Own server" is chosen. `choose` leaves
  // the address alone, so it survives switching to and fro.
  const [address, setAddress] = useState(service === 'own' ? config.endpoint : 'http://localhost:8080/v1');
  // Starts empty even where a key is kept; left empty, no key is sent at all.
  const [apiKey, setKey] = useState('');
  const [model, setModel] = useState(config.model);
  const [jsonMode, setJson] = useState(config.jsonMode);
  const isOwn = service === 'own';
  const endpoint = isOwn ? address.trim() : service;
  // A kept key counts only for the endpoint it was saved with. With another service or address the
  // dots and "Remove" go, although `config.hasKey` is still true.
  const hasKey = config.hasKey && endpoint === config.endpoint;
  // An empty key or model is left out instead of being sent as ''. With no key and a model of one
  // blank, only `endpoint` and `jsonMode` go out.
  const typed = { endpoint, jsonMode, ...(apiKey && { apiKey }), ...(model.trim() && { model: model.trim() }) };
  const choose = (next: Service) => {
    setService(next);
    // Back at the configured service its model returns; any other service starts without one, as a
    // model's name means little elsewhere.
    setModel(next === serviceOf(config.endpoint) ? config.model : '');
    // Both came from the service that is being left.
    provider.set({ problem: null, models: [] });
  };
  /** Another server has other models. */
  const move = (next: string) => {
    setAddress(next);
    // Clears only the model that came from the configuration; one typed by hand stays while the
    // address is edited further.
    if (model === config.model) setModel('');
  };
  const test = (event: FormEvent) => {
    event.preventDefault();
    // Needs no catch, as `connect` turns failures into `problem`. On success it closes the
    // settings, and this form goes with them.
    void connect(typed);
  };
  // False for every field while there is no problem, or one without an action.
  const about = (...actions: AiAction[]) => problem?.action !== undefined && actions.includes(problem.action);
  // Whatever concerns neither key nor model is shown under the button, also a problem without an
  // action, so none goes unseen. A 'connection' problem marks the address field as well, but has
  // its words there.
  const isElsewhere = !about('key', 'model');
  return (
    <form className="provider" onSubmit={test}>
      <h2>
        Provider
        <button type="button" className="link" onClick={closeProvider}>
          Back
        </button>
      </h2>
      <Line label="Service">
        <Sides name="Service" value={service} choices={SERVICES} set={choose} />
      </Line>
      {isOwn && (
        <Line label="Address">
          <input
            className="input"
            aria-label="Address"
            aria-invalid={about('connection')}
            value={address}
            onChange={({ target }) => move(target.value)}
          />
        </Line>
      )}
      <Line label="API key">
        <input
          className="input"
          type="password"
          autoComplete="off"
          aria-label="API key"
          aria-invalid={about('key')}
          placeholder={hasKey ? '••••••••••••••••••••••••' : isOwn ? 'Only if it asks for one' : 'Paste it here'}
          value={apiKey}
          onChange={({ target }) => setKey(target.value)}
        />
      </Line>
      {about('key') && <Warning>{problem!.words}</Warning>}
      {hasKey && (
        <p className="note under">
          {config.keyPersistence === 'encrypted' ? 'Kept encrypted on this computer. ' : 'Kept until Torva ends. '}
          <button type="button" className="link" onClick={() => forgetKey(config)}>
            Remove
          </button>
        </p>
      )}
      <Line>
        <button type="submit" className="button go test" disabled={isTesting}>
          {isTesting ? 'Testing…' : 'Connect and test'}
        </button>
      </Line>
      {problem && isElsewhere && <Warning>{problem.words}</Warning>}
      <hr />
      <p className="note">
        <b>Advanced</b>
      </p>
      <Line label="Model">
        <input
          className="input"
          aria-label="Model"
          aria-invalid={about('model')}
          list="assistant-models"
          placeholder={isOwn ? 'Type or choose' : 'The usual one'}
          value={model}
          onFocus={() => listModels({ endpoint, ...(apiKey && { apiKey }) })}
          onChange={({ target }) => setModel(target.value)}
        />
        <datalist id="assistant-models">
          {models.map((name) => (
            <option key={name} value={name} />
          ))}
        </datalist>
      </Line>
      {about('model') && <Warning>{problem!.words}</Warning>}
      <Line label="JSON">
        <Switch name="Ask for JSON answers" isOn={jsonMode} set={setJson} />
        <small>ask for JSON answers</small>
      </Line>
      <hr />
      <p className="note">
        The assistant is sent your words, the layers’ names, texts and places, and the pictures you attach. Footage,
        images and templates stay here.
      </p>
    </form>
  );
}

const Warning = ({ children }: { children: ReactNode }) => (
  <p className="note warn under" role="alert">
    ▲ {children}
  </p>
);

/*
 * Lists the templates that are marked as the user's, and lets the operator add, draw, describe,
 * export or delete them. The list is taken from the shared desk state, so deleting and describing
 * both load the templates anew once the server has accepted the change. Deleting concerns a whole
 * folder, while describing concerns one template, whose form opens inside its row. Only the fields
 * that were typed in are sent, so the rest stays as the template has it.
 */
import { type FormEvent, useState } from 'react';
import { placeOf } from '../../../../shared/templateNames.ts';
import { get, post } from '../../../shared/api.ts';
import { openBeside } from '../../../shared/desktop.ts';
import { attempt } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import type { Template } from '../../model/templates.ts';
import { Delete } from '../../parts/Delete.tsx';
import { FileButton } from '../../parts/FileButton.tsx';
import { desk } from '../../state/desk.ts';
import { addTemplate, loadTemplates } from '../../state/templates.ts';

/** The folder of a template: what came in one package lies in one, and goes together. */
const folderOf = ({ filename }: Template) => placeOf(filename).folder;

/** Templates of the operator's own, or of the team: add, describe, take along, delete. */
export function OwnTemplates() {
  const templates = desk.use((state) => state.templates);
  // The filename of the one template whose form is open. Opening another closes the first, and a
  // second click on the same row closes it too.
  const [open, setOpen] = useState<string | null>(null);
  const own = [...templates.values()].filter(({ isUserTemplate }) => isUserTemplate);
  // Tells the delete button how many templates go at once: with three of them in one folder, each
  // of their rows passes 3.
  const together = (folder: string) => own.filter((each) => folderOf(each) === folder).length;

  return (
    <>
      <div className="line">
        <FileButton label="Add a template (ZIP)" accept=".zip" choose={addTemplate} />
        <a className="link" href="/api/templates/download-sample" download>
          Get a sample to start from
        </a>
      </div>
      <ul className="kept">
        {own.map((template) => (
          <li key={template.filename} className={open === template.filename ? 'open' : ''}>
            <button type="button" onClick={() => setOpen(open === template.filename ? null : template.filename)}>
              <b>{template.name}</b>
              <small>{folderOf(template)}</small>
            </button>
            {template.templateDescriptor?.designerDurations ? (
              <button type="button" className="link" onClick={() => openDrawing(template)}>
                Draw
              </button>
            ) : null}
            <button type="button" className="link" onClick={() => exportPackage(template)}>
              Export
            </button>
            <Delete remove={() => deletePackage(template)} count={together(folderOf(template))} />
            {open === template.filename && <Describe template={template} done={() => setOpen(null)} />}
          </li>
        ))}
      </ul>
      <p>
        {own.length
          ? 'They play on the outputs of this desktop. The team’s addresses show only templates that come with Torva.'
          : 'None yet. OGraf graphics and HTML templates both work.'}
      </p>
    </>
  );
}

/** What was drawn here can be drawn on. */
function openDrawing({ filename }: Template): void {
  // The filename may contain slashes or spaces, which URLSearchParams encodes for the query.
  openBeside(`/ograf-designer.html?${new URLSearchParams({ graphic: filename })}`, 'torva-designer');
}

async function deletePackage({ filename: name }: Template): Promise<void> {
  // The server gets a filename here, though the field is called name. After a failure the list
  // isn't loaded again, and the row stays.
  if (await attempt('The template was not deleted', () => post('/api/templates/delete', { name })))
    await loadTemplates();
}

async function exportPackage({ filename }: Template): Promise<void> {
  await attempt('The template was not exported', async () => {
    const { name, packageBase64 } = await get<{ name: string; packageBase64: string }>(
      `/api/templates/export-package?name=${encodeURIComponent(filename)}`,
    );
    // The package arrives as base64 text within JSON, so there is no address to download from. A
    // link that is never put into the page carries it as a data URL, and its click makes the
    // browser save it under the given name.
    const link = document.createElement('a');
    link.href = `data:application/zip;base64,${packageBase64}`;
    link.download = `${name}.zip`;
    link.click();
  });
}

function Describe({ template, done }: { template: Template; done: () => void }) {
  // The list doesn't tell the category; the template's own manifest does.
  const [stored] = useLoaded<{ manifest: { v_category?: string } }>(
    `/api/templates/user-meta?name=${encodeURIComponent(template.filename)}`,
  );
  // Whatever nobody typed over stays with the template, and changes when that is drawn anew.
  const [typed, setTyped] = useState<Partial<Record<keyof typeof about, string>>>({});
  // What the fields show until somebody types. The category is empty until the manifest has
  // loaded, and its late arrival doesn't overwrite typing, because typed values go first. The
  // duration becomes text, as the inputs hold strings. The keys also set which fields typed may
  // have.
  const about = {
    displayName: template.name,
    category: stored?.manifest.v_category ?? '',
    defaultPlacement: template.defaultPlacement,
    defaultDuration: String(template.defaultDuration),
  };
  const save = async (event: FormEvent) => {
    event.preventDefault();
    // If only the name was changed, this holds templateName and displayName and nothing else. A
    // field that was emptied counts as typed and is sent as an empty string.
    const body = { templateName: template.filename, ...typed };
    if (!(await attempt('The template was not changed', () => post('/api/templates/update-meta', body)))) return;
    // Loaded before the form closes, so the row already has its new name by then. If storing
    // fails, the form stays open with what was typed.
    await loadTemplates();
    done();
  };
  // A function that returns the markup, not a component, so the input keeps its focus while
  // typing. It falls back with ?? and not ||, or a field that was just emptied would fill with its
  // old value again.
  const field = (key: keyof typeof about, label: string) => (
    <label>
      <span>{label}</span>
      <input
        className="input"
        value={typed[key] ?? about[key]}
        onChange={(event) => setTyped({ ...typed, [key]: event.target.value })}
      />
    </label>
  );
  return (
    <form className="describe" onSubmit={save}>
      {/* both stand in a manifest, and plain pages have none */}
      {template.templateDescriptor && field('displayName', 'Name')}
      {template.templateDescriptor && field('category', 'Category')}
      {field('defaultPlacement', 'Position (x,y,from)')}
      {field('defaultDuration', 'Seconds on air')}
      <button type="submit" className="button go">
        Store
      </button>
    </form>
  );
}

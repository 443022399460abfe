/*
 * Holds the form for exporting to exchange formats, together with the import of .ustx files and
 * the report on either. Every choice is written to the interop part of useProducePanel, which is
 * where the export button finds it, so nothing here starts an export. Results come from
 * useInteropResult and show only while their path is that of the open project.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { bindingOf, formatShortcut } from '../../kit/shortcuts/index.ts';
import { DialogSelectField } from '../dialogs/index.ts';
import { canEditProject, missingCapability } from '../session/index.ts';
import { BIT_DEPTHS, type InteropForm, useProducePanel } from '../state/index.ts';
import { INTEROP_FORMATS } from './exports.ts';
import { InteropResult } from './InteropResult.tsx';
import { importUstx, songTitle, useInteropResult } from './run.ts';

const setForm = (change: Partial<InteropForm>) =>
  useProducePanel.setState(({ interop }) => ({ interop: { ...interop, ...change } }));

function Import() {
  const deliver = useAppStore((app) => app.platform?.music?.deliver);
  const missing = missingCapability('importUstx');
  // The shortcut is swapped in after translation, so a translated text must keep the literal ⌘Z;
  // otherwise the replacement finds nothing and the user's own binding doesn't appear.
  const note = tx('每条 .ustx 轨变成一条人声轨，⌘Z 一步撤销').replace('⌘Z', formatShortcut(bindingOf('undo')));
  // The button is disabled without deliver, which is what the non-null assertion in the click
  // handler relies on. A missing capability takes the place of the note, in the tooltip and beside
  // the button.
  return (
    <p className="mu-dl-check">
      <button
        type="button"
        className="btn s"
        disabled={!deliver || missing !== null || !canEditProject()}
        title={missing ?? note}
        onClick={() => void importUstx(() => deliver!.pickFiles('ustx'))}
      >
        {tx('导入 .ustx…')}
      </button>
      <small>{missing ?? note}</small>
    </p>
  );
}

export function InteropTarget({ project }: { project: ProjectClient }) {
  const form = useProducePanel((panel) => panel.interop);
  const { path, reply } = useInteropResult();
  const { formats, bitDepth } = form;
  // Bit depth belongs to WAV alone, and dithering shows only below 32-bit float. Choosing '32f'
  // hides the box but leaves form.dither as it was, so the old setting is back when a lower depth
  // is picked.
  return (
    <>
      <div className="mu-dl-group">
        {INTEROP_FORMATS.map(({ id, label, description, needs }) => {
          // A format whose capability is missing shows unticked and disabled, yet its id stays in
          // formats. Once the capability is there, the box is ticked again without the user doing
          // anything.
          const missing = needs ? missingCapability(needs) : null;
          return (
            <label key={id} className="mu-dl-check" title={missing ?? undefined}>
              <input
                type="checkbox"
                checked={formats.includes(id) && missing === null}
                disabled={missing !== null}
                onChange={({ target: { checked } }) =>
                  setForm({ formats: checked ? [...formats, id] : formats.filter((one) => one !== id) })
                }
              />
              <span>
                {label()} <small>{missing ?? description()}</small>
              </span>
            </label>
          );
        })}
      </div>
      <label className="mu-dl-field" data-f="dir">
        <span>{tx('工程里的文件夹')}</span>
        <input
          className="mu-mx-text"
          value={form.dir}
          placeholder="export"
          onChange={(event) => setForm({ dir: event.target.value })}
        />
      </label>
      <label className="mu-dl-field" data-f="name">
        <span>{tx('文件名')}</span>
        <input
          className="mu-mx-text"
          value={form.name}
          placeholder={songTitle(project)}
          onChange={(event) => setForm({ name: event.target.value })}
        />
      </label>
      {formats.includes('wav') && (
        <>
          <DialogSelectField
            f="bitDepth"
            label={tx('位深')}
            value={bitDepth}
            options={BIT_DEPTHS}
            onChange={(bitDepth) => setForm({ bitDepth })}
          />
          {bitDepth !== '32f' && (
            <label className="mu-dl-check">
              <input
                type="checkbox"
                checked={form.dither}
                onChange={(event) => setForm({ dither: event.target.checked })}
              />
              {tx('抖动')}
            </label>
          )}
        </>
      )}
      <Import />
      {reply && path === project.path && <InteropResult r={reply} />}
    </>
  );
}

/*
 * Collects the options for an export of stems, runs it and shows how far it is. The choices live
 * in local state and are read once when run starts; progress then locks the fields and brings up
 * the bar and the cancel button. A run that succeeds closes the popover, while one that gives a
 * falsy result leaves it open with the choices kept.
 */
import { tx } from '@lumivane/core/i18n';
import { useRef, useState } from 'react';
import { exportStemFiles } from '../../deliver/stems.ts';
import { canEditProject, useMissingCapability } from '../../session/index.ts';
import { closeMixerPopover, useMixerView } from '../../state/index.ts';

export function StemsExportPopover({ titleId }: { titleId: string }) {
  const selected = useMixerView((view) => view.sel);
  const missing = useMissingCapability('stems');
  const [tap, setTap] = useState<'post' | 'pre'>('post');
  const [onlySelected, setOnlySelected] = useState(false);
  const [withMasterFx, setWithMasterFx] = useState(false);
  // Null means that no export is running. Since 0 is a valid fraction, the checks below compare
  // with null and not by truthiness.
  const [progress, setProgress] = useState<number | null>(null);
  // Kept in a ref because the cancel button needs the controller of the current run, while a
  // change of it has nothing to draw.
  const abort = useRef<AbortController | null>(null);
  const run = async () => {
    const controller = new AbortController();
    const { signal } = controller;
    abort.current = controller;
    // Comes before the await, so that the fields and the export button are disabled while the
    // files are made.
    setProgress(0);
    // Null stands for all tracks, as opposed to a list of chosen strips.
    const strips = onlySelected ? selected : null;
    const onProgress = ({ fraction }: { fraction: number }) => setProgress(fraction);
    const done = await exportStemFiles({ tap, withMasterFx, strips }, { signal, onProgress });
    setProgress(null);
    if (done) closeMixerPopover();
  };
  // The group becomes part of the input's name, which keeps the tap and the which buttons
  // exclusive among themselves but not with each other.
  const radio = (group: string, checked: boolean, text: string, choose: () => void, disabled = false) => (
    <label>
      <input type="radio" name={`stems-${group}`} checked={checked} disabled={disabled} onChange={choose} />
      {text}
    </label>
  );
  return (
    <>
      <h3 id={titleId}>{tx('分轨导出…')}</h3>
      <fieldset disabled={progress !== null} className="mu-mx-members">
        {radio('tap', tap === 'post', tx('推子后'), () => setTap('post'))}
        {radio('tap', tap === 'pre', tx('推子前'), () => setTap('pre'))}
        <hr />
        {radio('which', !onlySelected, tx('全部轨道'), () => setOnlySelected(false))}
        {radio('which', onlySelected, tx('选中的条带'), () => setOnlySelected(true), selected.length === 0)}
        <hr />
        <label>
          <input type="checkbox" checked={withMasterFx} onChange={(event) => setWithMasterFx(event.target.checked)} />
          {tx('带母带效果')}
        </label>
      </fieldset>
      {progress !== null && <progress value={progress} max={1} aria-label={tx('导出')} />}
      <div className="mu-mx-actions">
        {progress !== null && (
          <button type="button" className="btn s" onClick={() => abort.current?.abort()}>
            {tx('取消')}
          </button>
        )}
        <button
          type="button"
          className="btn p"
          disabled={progress !== null || !canEditProject() || missing !== null}
          title={missing ?? undefined}
          onClick={() => void run()}
        >
          {tx('导出')}
        </button>
      </div>
    </>
  );
}

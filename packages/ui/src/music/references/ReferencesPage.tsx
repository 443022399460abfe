/*
 * Lists the project's references, takes in new ones by picker or by drop, and shows the comparison
 * for the selected one. The list comes from the project row in the mirror, while the selection and
 * measurements live in the deliver view store. Effects keep the two in step: a changed list resets
 * the comparison and repairs the selection, and a project with references gets them measured.
 */
import './references.css';
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type Reference } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Plus } from 'lucide-react';
import { type DragEvent, useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { useRow } from '../mirror/index.ts';
import { canEditProject } from '../session/index.ts';
import { useDeliverView } from '../state/index.ts';
import { AbSwitch } from './AbSwitch.tsx';
import { ComparePane } from './ComparePane.tsx';
import { ReferenceRow } from './ReferenceRow.tsx';
import { addReferences, MOST_REFERENCES, measureReferences, resetComparison } from './references.ts';

/**
 * Shared, so that the effect on references below doesn't see a new list on each render.
 */
const NONE: readonly Reference[] = [];

/** Finished recordings against which the mix is measured and heard. */
export function ReferencesPage({ project }: { project: ProjectClient }) {
  const row = useRow(project.mirror, 'project', PROJECT_ROW);
  const references = row?.metadata.references ?? NONE;
  // One bar until the project row is there, so the ranges start out as 1–1.
  const bars = row?.timelineMap.totalBars ?? 1;
  const selected = useDeliverView((view) => view.refSel);
  const [over, setOver] = useState(false);
  const music = useAppStore((app) => app.platform?.music);
  const edit = canEditProject();
  useEffect(() => {
    resetComparison();
    // Taken straight from the store, so that merely selecting another row doesn't run this effect.
    // If the selected reference is gone, the first takes its place, or null in an empty list, and
    // the old result is dropped.
    const { refSel } = useDeliverView.getState();
    if (!references.some(({ id }) => id === refSel))
      useDeliverView.setState({ refSel: references[0]?.id ?? null, compare: null });
  }, [references]);
  const any = references.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each song
  useEffect(() => {
    if (any) void measureReferences();
  }, [any, project]);

  // A platform without a picker, or one that returns nothing, ends in an empty list.
  const pick = async () => addReferences((await music?.deliver?.pickFiles('audio')) ?? []);
  // Browsers reveal the types during a drag but hold back the files until the drop, so the types
  // are what can be tested. Dragged text or links are left alone.
  const carriesFiles = (event: DragEvent) => edit && event.dataTransfer.types.includes('Files');
  const shown = references.find(({ id }) => id === selected);
  return (
    <section
      className={over ? 'mu-refs over' : 'mu-refs'}
      aria-label={tx('参考曲')}
      onDragOver={(event) => {
        if (!carriesFiles(event)) return;
        // Without this the browser refuses the drop and onDrop never fires.
        event.preventDefault();
        event.stopPropagation();
        setOver(true);
      }}
      onDragLeave={(event) => {
        // This event also fires when the pointer moves onto a child. The highlight goes only when
        // the pointer enters something outside the section, or leaves the window, where
        // relatedTarget is null.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false);
      }}
      onDrop={(event) => {
        if (!carriesFiles(event)) return;
        event.preventDefault();
        event.stopPropagation();
        setOver(false);
        // Files for which no path is found are skipped, as flatMap flattens the empty array away.
        void addReferences([...event.dataTransfer.files].flatMap((file) => music?.library.pathFor(file) ?? []));
      }}
    >
      <div className="mu-mx-bar-top" role="toolbar" aria-label={tx('参考曲')}>
        <strong>{tx('参考曲')}</strong>
        <IconButton
          label={tx('添加参考曲…')}
          disabled={!edit || references.length >= MOST_REFERENCES || !music?.deliver?.pickFiles}
          onClick={() => void pick()}
        >
          <Plus size={15} aria-hidden />
        </IconButton>
        {any && <AbSwitch references={references} />}
      </div>
      {any ? (
        <div className="mu-ref-panes">
          <ul className="mu-ref-list" aria-label={tx('参考曲')}>
            {references.map((reference) => (
              <ReferenceRow
                key={reference.id}
                reference={reference}
                on={reference.id === selected}
                bars={bars}
                edit={edit}
              />
            ))}
          </ul>
          {shown && <ComparePane key={shown.id} reference={shown} bars={bars} />}
        </div>
      ) : (
        <p className="mu-hint">{tx('把做好的歌拖到这里，和你的混音比一比。')}</p>
      )}
    </section>
  );
}

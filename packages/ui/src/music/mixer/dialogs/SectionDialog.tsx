/*
 * Measures the whole song, one section or a free run of bars, and shows the result with
 * MixFindings. The choice is a single string, either a section id or one of two markers, and
 * listen turns it into the tool's arguments. While progress is not null a run is under way: the
 * inputs are locked and the button cancels instead of starting. Closing the dialog cancels the run
 * first.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type SectionRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { sectionLabel } from '../../arrange/ruler/labels.ts';
import { DialogNumberField, DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../../dialogs/index.ts';
import { useRow, useTable } from '../../mirror/index.ts';
import { canRunMusicTools, useMissingCapability } from '../../session/index.ts';
import { MixFindings, type Probe } from './MixFindings.tsx';

/**
 * Both markers share the select's value space with section ids, so neither may equal an id.
 */
const WHOLE = '';
const BARS = 'bars';
const nameOf = ({ type, startBar, endBar }: SectionRow) => `${sectionLabel(type)} ${startBar}–${endBar}`;

interface SectionDialogProps {
  project: ProjectClient;
  /** A section; the whole song without one. */
  target?: string | null;
  onClose: () => void;
}

/** Renders the song, or a stretch of it, and tells how loud everything is in it. */
export function SectionDialog({ project, target, onClose }: SectionDialogProps) {
  const sections = useTable(project.mirror, 'sections');
  const totalBars = useRow(project.mirror, 'project', PROJECT_ROW)?.timelineMap.totalBars ?? 1;
  const missing = useMissingCapability('probe');
  const [chosen, setChosen] = useState(target ?? WHOLE);
  // Starts with the full length of the song as known on mount; a later change in totalBars moves
  // only the fields' upper limit.
  const [bars, setBars] = useState({ startBar: 1, endBar: totalBars });
  const [reply, setReply] = useState<Probe | null>(null);
  const { run, cancel, progress, failure } = useToolRun('tessik_bounce_and_probe');
  const section = sections.find(({ id }) => id === chosen);
  const listen = async () => {
    // A chosen section supplies its own bars, and the typed ones are used for a free range.
    const { startBar, endBar } = section ?? bars;
    // The whole song is asked for by sending no bars. An end before the start is raised to it, so
    // 9 to 4 measures bar 9 alone.
    const heard = await run(chosen === WHOLE ? {} : { startBar, endBar: Math.max(startBar, endBar) });
    // A run that brings nothing back leaves the previous findings on screen.
    if (heard) setReply(heard);
  };
  const barField = (field: 'startBar' | 'endBar', label: string) => (
    <DialogNumberField
      label={label}
      value={bars[field]}
      min={1}
      max={totalBars}
      disabled={progress !== null}
      onChange={(bar) => setBars({ ...bars, [field]: Math.round(bar ?? 1) })}
    />
  );
  return (
    <MusicDialog
      name="section"
      title={tx('测量响度')}
      onClose={() => {
        cancel();
        onClose();
      }}
      foot={
        progress === null ? (
          <button
            type="button"
            className="btn p"
            disabled={!canRunMusicTools() || missing !== null}
            title={missing ?? undefined}
            onClick={() => void listen()}
          >
            {tx('测量')}
          </button>
        ) : (
          <button type="button" className="btn s" onClick={cancel}>
            {tx('取消')}
          </button>
        )
      }
    >
      <DialogSelectField
        f="target"
        label={tx('范围')}
        value={chosen}
        options={[
          [WHOLE, tx('整首歌')],
          ...sections.map((one) => [one.id, nameOf(one)] as const),
          [BARS, tx('一段小节')],
        ]}
        disabled={progress !== null}
        onChange={setChosen}
      />
      {chosen === BARS && (
        <>
          {barField('startBar', tx('从小节'))}
          {barField('endBar', tx('到小节'))}
        </>
      )}
      <ToolProgress progress={progress} failure={failure} />
      {reply && <MixFindings project={project} reply={reply} />}
    </MusicDialog>
  );
}

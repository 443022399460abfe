/*
 * Frames the delivery dialog around whichever target is chosen. Targets and notes come from
 * registries, so this code names none of them; a target supplies both the body and the action in
 * the dialog's foot. The choice lives in the produce panel's store, not in the dialog.
 */
import './deliver.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { Segments } from '../../kit/controls/index.ts';
import { MusicDialog } from '../dialogs/index.ts';
import { deliveryNotes, deliveryTargets } from '../places/index.ts';
import { useMusicSession } from '../session/index.ts';
import { loadDelivery, useProducePanel } from '../state/index.ts';

/** Everything by which a song leaves: the master first, then the other targets. */
export function MasterDeliveryDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const target = useProducePanel((panel) => panel.target);
  // What the engine can do is known only while it runs.
  useMusicSession((session) => session.conn);
  useEffect(() => loadDelivery(project.path), [project]);
  // An entry without a missing check, or whose check gives null, can be chosen; a reason disables
  // its segment and becomes the tooltip.
  const targets = deliveryTargets.all().map((entry) => ({ ...entry, why: entry.missing?.() ?? null }));
  // An unknown or unavailable choice falls back to the first target without changing the store. At
  // least one target must be registered.
  const shown = targets.find(({ id, why }) => id === target && why === null) ?? targets[0]!;
  const { component: Target, action: Action } = shown;
  return (
    <MusicDialog title={tx('交付')} name="deliver" onClose={onClose} foot={<Action project={project} />}>
      <Segments
        label={tx('交付目标')}
        value={shown.id}
        options={targets.map(({ id, label, why }) => ({
          value: id,
          label: label(),
          disabled: why !== null,
          ...(why !== null && { title: why }),
        }))}
        onChange={(id) => useProducePanel.setState({ target: id })}
      />
      {deliveryNotes.all().map(({ id, component: Note }) => (
        <Note key={id} project={project} />
      ))}
      <Target project={project} />
    </MusicDialog>
  );
}

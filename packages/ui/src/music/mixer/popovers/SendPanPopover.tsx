/*
 * Edits the pan of one send of a strip with a knob that runs from -1 to 1. The value is read from
 * the mixer part of the project row and goes through useInForce, whose result is spread into the
 * knob; sendPanHandle makes the handle for the same strip and bus.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useInForce } from '../../automation/model/index.ts';
import { useRow } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { Knob, sendPanHandle } from '../controls/index.ts';

interface SendPanPopoverProps {
  project: ProjectClient;
  strip: string;
  bus: string;
  titleId: string;
}

export function SendPanPopover({ project, strip, bus, titleId }: SendPanPopoverProps) {
  const mixer = useRow(project.mirror, 'project', PROJECT_ROW)?.mixer;
  const own = mixer?.strips?.[strip]?.sends?.[bus]?.pan ?? 0;
  // The same path in the base row, so that useInForce gets both values. A pan that is not set
  // counts as 0 in either.
  const stored = project.mirror.getBaseRow('project', PROJECT_ROW)?.mixer?.strips?.[strip]?.sends?.[bus]?.pan ?? 0;
  const pan = useInForce(project, { kind: 'sendPan', stripId: strip, bus }, { own, stored, step: 0.01 });
  const name = useRow(project.mirror, 'strips', bus)?.name ?? bus;
  return (
    <>
      <h3 id={titleId}>
        {tx('声像')} · {name}
      </h3>
      <Knob
        {...pan}
        min={-1}
        max={1}
        reset={0}
        label={tx('声像')}
        handle={sendPanHandle(project, strip, bus)}
        disabled={!canEditProject()}
      />
    </>
  );
}

import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useId } from 'react';
import { type MixerPopoverRecord, useMixerPopover } from '../../state/index.ts';
import { GroupPopover } from './GroupPopover.tsx';
import { MasterChainPopover } from './MasterChainPopover.tsx';
import { MixerPopover } from './MixerPopover.tsx';
import { ParamsPopover } from './ParamsPopover.tsx';
import { SendPanPopover } from './SendPanPopover.tsx';
import { SlotsPopover } from './SlotsPopover.tsx';
import { StemsExportPopover } from './StemsExportPopover.tsx';

function contentOf(project: ProjectClient, pop: MixerPopoverRecord, titleId: string) {
  const common = { project, titleId };
  switch (pop.kind) {
    case 'params':
      return <ParamsPopover {...common} strip={pop.strip} insert={pop.insert} />;
    case 'slots':
      return <SlotsPopover {...common} strip={pop.strip} which={pop.which} />;
    case 'sendPan':
      return <SendPanPopover {...common} strip={pop.strip} bus={pop.bus} />;
    case 'group':
      return <GroupPopover {...common} id={pop.id} members={pop.members} />;
    case 'master':
      return <MasterChainPopover {...common} />;
    default:
      return <StemsExportPopover titleId={titleId} />;
  }
}

/** Draws the open popover. Every view that can open one has a host; the first of them does the work. */
export function MixerPopoverHost({ project }: { project: ProjectClient }) {
  const id = useId();
  const titleId = useId();
  const host = useMixerPopover((popover) => popover.host);
  const pop = useMixerPopover((popover) => popover.pop);
  const isOurs = host === id;
  useEffect(() => {
    // Again when another host has gone.
    if (host === null) useMixerPopover.setState({ host: id });
  }, [host, id]);
  useEffect(() => {
    if (!isOurs) return;
    const note = ({ clientX: x, clientY: y }: PointerEvent) => {
      if (!useMixerPopover.getState().pop) useMixerPopover.setState({ at: { x, y } });
    };
    window.addEventListener('pointerdown', note, true);
    return () => {
      window.removeEventListener('pointerdown', note, true);
      useMixerPopover.setState({ host: null, pop: null });
    };
  }, [isOurs]);
  if (!isOurs || !pop) return null;
  return (
    <MixerPopover key={JSON.stringify(pop)} titleId={titleId}>
      {contentOf(project, pop, titleId)}
    </MixerPopover>
  );
}

/*
 * Chooses the popover's content by its kind and lets only one mounted host draw it. The hosts
 * share one store, which holds the current host, the open popover and the last pointer position.
 * The active host records that position before anything opens, and closes the popover once its
 * strip, insert or send is gone.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useId } from 'react';
import { useTable } from '../../mirror/index.ts';
import { closeMixerPopover, type MixerPopoverRecord, useMixerPopover } from '../../state/index.ts';
import { DelayPopover } from './DelayPopover.tsx';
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
    case 'delay':
      return <DelayPopover {...common} strip={pop.strip} />;
    case 'master':
      return <MasterChainPopover {...common} />;
    default:
      return <StemsExportPopover titleId={titleId} />;
  }
}

/** Whether the song still has what a popover is about. */
function hasSubject({ mirror }: ProjectClient, pop: MixerPopoverRecord): boolean {
  // Kinds that name no strip have nothing here that could vanish.
  if (!('strip' in pop)) return true;
  const strip = mirror.getRow('strips', pop.strip);
  // The strip alone is not enough: deleting the effect must close its parameters too.
  if (pop.kind === 'params') return strip?.inserts?.some(({ id }) => id === pop.insert) === true;
  if (pop.kind === 'sendPan') return strip?.sends?.some(({ bus }) => bus === pop.bus) === true;
  return strip !== undefined;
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
      // The position is frozen while a popover is open; otherwise each press inside it would move
      // it.
      if (!useMixerPopover.getState().pop) useMixerPopover.setState({ at: { x, y } });
    };
    // Capturing on the window runs before the handlers of the pressed element, so the position is
    // already known when they open a popover.
    window.addEventListener('pointerdown', note, true);
    return () => {
      window.removeEventListener('pointerdown', note, true);
      // Giving up the role also closes the popover and, with `host` null, lets another mounted
      // host claim it.
      useMixerPopover.setState({ host: null, pop: null });
    };
  }, [isOurs]);
  // Called only to render again when strips change, since `hasSubject` reads the mirror directly.
  useTable(project.mirror, 'strips');
  // Hides the content in this very render; the effect below then clears the store, which must not
  // be done while rendering.
  const isGone = isOurs && pop !== null && !hasSubject(project, pop);
  useEffect(() => {
    if (isGone) closeMixerPopover();
  }, [isGone]);
  if (!isOurs || !pop || isGone) return null;
  // The key mounts new content for each different popover, so local state such as the ticks of a
  // group does not carry over.
  return (
    <MixerPopover key={JSON.stringify(pop)} titleId={titleId}>
      {contentOf(project, pop, titleId)}
    </MixerPopover>
  );
}

/*
 * Shows up to two mixer columns and fits their detail to the height of the box. The selected track
 * comes first, and without one the first strip selected in the mixer; its output decides the
 * second column. The measured height becomes a level that the columns and the meters share.
 */
import { MASTER } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef, useState } from 'react';
import { useRow } from '../mirror/index.ts';
import { MeterCanvases } from '../mixer/meters/index.ts';
import { busesOf, useStripList } from '../mixer/model/index.ts';
import { densityOf, StripColumn } from '../mixer/strips/index.ts';
import { canEditProject } from '../session/index.ts';
import { useArrangeView, useMixerView } from '../state/index.ts';

/**
 * Stands in for the height until the observer reports a real one.
 */
const UNMEASURED_PX = 500;

/** The selected strip, and beside it the one that it leads to. */
export function InspectorStrips({ project }: { project: ProjectClient }) {
  const strips = useStripList(project);
  const track = useArrangeView((view) => view.selTrack);
  const first = useMixerView((view) => view.sel[0]);
  const id = track ?? first ?? '';
  const output = useRow(project.mirror, 'strips', id)?.output;
  const box = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(UNMEASURED_PX);
  useEffect(() => {
    const observer = new ResizeObserver(([{ contentRect }]) => setHeight(contentRect.height));
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, []);
  // An output that is an object names a bus; anything else leads to the master.
  const next = typeof output === 'object' ? output.bus : MASTER;
  // Drops ids without a strip, and the second entry if both are the same, as when the master is
  // selected and its output names no bus.
  const pair = [id, next].flatMap((wanted, at, both) => {
    const info = strips.find((strip) => strip.id === wanted);
    return info && both.indexOf(wanted) === at ? info : [];
  });
  const level = densityOf(height);
  return (
    <div ref={box} className="mu-mx-view mu-insp-strips" data-level={level}>
      {pair.map((info) => (
        <StripColumn
          key={info.id}
          project={project}
          info={info}
          buses={busesOf(strips)}
          editable={canEditProject()}
          level={level}
        />
      ))}
      <MeterCanvases project={project} strips={`${level} ${pair.map((info) => info.id).join()}`} />
    </div>
  );
}

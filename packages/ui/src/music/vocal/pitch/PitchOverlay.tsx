/*
 * Lays a canvas for the pitch curve over the notes of a vocal track, with a status note next to
 * it. PitchOverlay mounts the layer while pitch editing is on, PitchLayer ties a PitchCurveEditor
 * to the canvas for as long as it is mounted, and PitchNote reads the shared bake and curve
 * stores, so it needs nothing from the editor.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { useField } from '../../mirror/index.ts';
import { useVocalEditor } from '../../state/index.ts';
import { usePitchBake } from './actions.ts';
import { usePitchCurve } from './curve.ts';
import { PitchCurveEditor } from './editor.ts';

/** What there is to know of the engine's curve: what it still computes, and its doubts. */
function PitchNote() {
  const curve = usePitchCurve((store) => store.curve);
  // While a bake runs, cancel is a function, and its progress takes the place of the curve's
  // messages.
  const { cancel, progress } = usePitchBake();
  if (cancel)
    return (
      <div className="mu-pitch-note" role="status">
        {tx('正在写音高…')}
        <progress value={progress} max={1} aria-label={tx('进度')} />
        <button type="button" className="btn sm" onPointerDown={(event) => event.stopPropagation()} onClick={cancel}>
          {tx('取消')}
        </button>
      </div>
    );
  const said = [...(curve?.pending ? [tx('还有 {n} 段在计算', { n: curve.pending })] : []), ...(curve?.warnings ?? [])];
  return said.length === 0 ? null : (
    <div className="mu-pitch-note" role="status">
      {said.map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  );
}

function PitchLayer({ project, probes }: { project: ProjectClient; probes: HTMLElement }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Runs after the canvas is in the page, so the ref is set. When project or probes changes, the
  // old editor is disposed of before a new one is made on the same canvas.
  useEffect(() => {
    const element = canvas.current;
    const parent = element?.parentElement;
    if (!element || !parent) return;
    // Marks the parent while an editor is there; the cleanup takes the mark away.
    parent.dataset.pitch = '1';
    const editor = new PitchCurveEditor(element, project, probes);
    Object.assign(element, { debug: editor.debug });
    return () => {
      editor.dispose();
      delete parent.dataset.pitch;
    };
  }, [project, probes]);
  return (
    <>
      <canvas ref={canvas} className="mu-cv mu-pitch-cv" role="img" aria-label={tx('音高')} />
      <PitchNote />
    </>
  );
}

/** Over the notes of a voice: how its pitch bends. */
export function PitchOverlay(props: { project: ProjectClient; trackId: string; probes: HTMLElement }) {
  const { project, trackId, probes } = props;
  const isOn = useVocalEditor((editor) => editor.pitchOn);
  const kind = useField(project.mirror, 'tracks', trackId, 'kind');
  return isOn && kind === 'vocal' ? <PitchLayer project={project} probes={probes} /> : null;
}

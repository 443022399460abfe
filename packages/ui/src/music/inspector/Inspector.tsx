/*
 * Reads the selected track and its strip from the mirror and hands them to the sections that
 * features registered in inspectorSections. Clip and mixer selections are reduced to yes or no
 * here, since the blocks inside read the details themselves. With neither a track nor a strip
 * selected, a hint takes the place of the panel.
 */
import './inspector.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useRow } from '../mirror/index.ts';
import { MixerPopoverHost } from '../mixer/popovers/index.ts';
import { InspectorFold, inspectorSections } from '../places/index.ts';
import { useArrangeView, useMixerView } from '../state/index.ts';
import { ClipFields } from './ClipFields.tsx';
import { InspectorStrips } from './InspectorStrips.tsx';

/** What is selected: the clip, then what features have to say of the track, then its strip. */
export function Inspector({ project }: { project: ProjectClient }) {
  const selected = useArrangeView((view) => view.selTrack) ?? '';
  const track = useRow(project.mirror, 'tracks', selected);
  const strip = useRow(project.mirror, 'strips', selected);
  const anyClip = useArrangeView((view) => view.selClips.size > 0);
  const anyStrip = useMixerView((view) => view.sel.length > 0);
  // The value isn't used here; reading it makes the panel render again when cap changes.
  useMixerView((view) => view.cap);
  if (!track && !anyStrip) return <p className="mu-hint">{tx('选中一条轨，这里就有它的设置。')}</p>;
  return (
    <div className="mu-insp">
      {anyClip && (
        <InspectorFold id="clip" title={tx('片段⟨音乐⟩')}>
          <ClipFields project={project} />
        </InspectorFold>
      )}
      {track &&
        inspectorSections
          .all()
          .map(({ id, component: Section }) => <Section key={id} project={project} track={track} strip={strip} />)}
      <InspectorFold id="track" title={tx('轨道')} className="mu-insp-track">
        <InspectorStrips project={project} />
      </InspectorFold>
      <MixerPopoverHost project={project} />
    </div>
  );
}

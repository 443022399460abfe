/*
 * Lets the user set up an AAF export, start it and read its report. The settings live in the aaf
 * part of useProducePanel, so the form and the action button work on the same values without
 * passing them to each other. The reply, its progress and the path of the song it belongs to live
 * in useAafResult. Edits go through setForm, the button hands over to exportAaf, and the report
 * appears below the form once a reply for the open project is there.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { ExportAction } from '../deliver/ExportAction.tsx';
import { DialogSelectField } from '../dialogs/index.ts';
import { canRunMusicTools } from '../session/index.ts';
import { AAF_RATES, type AafForm, BIT_DEPTHS, useProducePanel } from '../state/index.ts';
import { AafResult } from './AafResult.tsx';
import { aafRequest, cancelAaf, exportAaf, isTimecode, useAafResult } from './aaf.ts';
import { songTitle } from './run.ts';

/**
 * Merges inside the updater, so the fields that a change doesn't name keep their latest values. A
 * key given as undefined still overwrites: { tracks: undefined } drops the user's own choice.
 */
const setForm = (change: Partial<AafForm>) => useProducePanel.setState(({ aaf }) => ({ aaf: { ...aaf, ...change } }));

function Timecode({ form }: { form: AafForm }) {
  // The check takes the whole form rather than the text alone, so it runs again when the rate or
  // the drop-frame box changes.
  const isWrong = !isTimecode(form);
  // The rate shows only once the text holds more than spaces, and the drop-frame box only at
  // exactly 29.97. Hiding a field doesn't reset it: after a change from 29.97 to 25, dropFrame
  // keeps its value in the form.
  return (
    <>
      <label className="mu-dl-field" data-f="timecode">
        <span>{tx('开头的时间码')}</span>
        <input
          className="mu-mx-text"
          value={form.timecode}
          placeholder="00:00:00:00"
          aria-invalid={isWrong || undefined}
          onChange={(event) => setForm({ timecode: event.target.value })}
        />
      </label>
      {isWrong && (
        <p role="alert" className="mu-dl-note mu-dl-warn">
          {tx('没有这个时间码，应写成 时:分:秒:帧')}
        </p>
      )}
      {form.timecode.trim() !== '' && (
        <DialogSelectField
          f="fps"
          label={tx('时间码帧率')}
          value={form.fps}
          options={AAF_RATES.map((rate) => [rate, String(rate)])}
          onChange={(fps) => setForm({ fps })}
        />
      )}
      {form.timecode.trim() !== '' && form.fps === 29.97 && (
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={form.dropFrame}
            onChange={(event) => setForm({ dropFrame: event.target.checked })}
          />
          {tx('丢帧')}
        </label>
      )}
    </>
  );
}

function Tracks({ project, chosen }: { project: ProjectClient; chosen: AafForm['tracks'] }) {
  const { mirror } = project;
  const all = mirror.trackOrder();
  // Undefined means everything that is heard, while an array, even an empty one, means the user's
  // own choice, so the boxes stay open when the last one is cleared. Switching to one's own starts
  // from the tracks whose strip isn't muted; a track without a strip row counts as unmuted. With
  // a, b, c and b muted, that gives [a, c]. Ticking b afterwards appends it, giving [a, c, b], in
  // order of clicks rather than of tracks.
  return (
    <>
      <DialogSelectField
        f="tracks"
        label={tx('轨道')}
        value={chosen ? 'own' : 'heard'}
        options={[
          ['heard', tx('听得到的全部')],
          ['own', tx('自己选')],
        ]}
        onChange={(value) =>
          setForm({ tracks: value === 'own' ? all.filter((id) => !mirror.getRow('strips', id)?.mute) : undefined })
        }
      />
      {chosen && (
        <div className="mu-dl-group">
          {all.map((id) => (
            <label key={id} className="mu-dl-check">
              <input
                type="checkbox"
                checked={chosen.includes(id)}
                onChange={({ target: { checked } }) =>
                  setForm({ tracks: checked ? [...chosen, id] : chosen.filter((one) => one !== id) })
                }
              />
              {mirror.getRow('tracks', id)?.name}
            </label>
          ))}
        </div>
      )}
    </>
  );
}

/** For programs that edit films and their sound. */
export function AafTarget({ project }: { project: ProjectClient }) {
  const form = useProducePanel((panel) => panel.aaf);
  const { path, reply } = useAafResult();
  const result = useRef<HTMLDivElement>(null);
  // Starts with the reply that is there on mounting, so that reopening the form on an old report
  // doesn't scroll to it.
  const seen = useRef(reply);
  // Compares paths, not project objects: another client for the same path keeps both the report
  // and the chosen tracks.
  useEffect(() => {
    if (useAafResult.getState().path === project.path) return;
    // Tracks were chosen of another song.
    useAafResult.setState({ path: project.path, reply: null });
    // Only the tracks are cleared. Name, timecode and media settings carry over to the next song.
    setForm({ tracks: undefined });
  }, [project]);
  useEffect(() => {
    // It stands below the form, where a small window doesn't show it.
    if (reply && reply !== seen.current) result.current?.scrollIntoView({ block: 'start' });
    // Set after the comparison, and also when the reply is null, so each new reply object scrolls
    // once.
    seen.current = reply;
  }, [reply]);
  // The path is compared again at the bottom because effects run after rendering: right after a
  // change of song, the first pass still has the old song's reply. The div around the report is
  // there even when empty, which gives the ref something to scroll to.
  return (
    <>
      <p className="mu-dl-note">{tx('给视频和后期软件。录音片段原样带过去，别的轨渲染成 WAV。')}</p>
      <label className="mu-dl-field" data-f="name">
        <span>{tx('文件名')}</span>
        <input
          className="mu-mx-text"
          value={form.name}
          placeholder={songTitle(project)}
          onChange={(event) => setForm({ name: event.target.value })}
        />
      </label>
      <Timecode form={form} />
      <Tracks project={project} chosen={form.tracks} />
      <h4>{tx('媒体')}</h4>
      <DialogSelectField
        f="embed"
        label={tx('声音')}
        value={form.embed ? 'embed' : 'link'}
        options={[
          ['link', tx('外链 WAV')],
          ['embed', tx('嵌入')],
        ]}
        onChange={(value) => setForm({ embed: value === 'embed' })}
      />
      <DialogSelectField
        f="stereo"
        label={tx('立体声')}
        value={form.stereo}
        options={[
          ['split', tx('拆成 .L / .R')],
          ['interleaved', tx('交错')],
        ]}
        onChange={(stereo) => setForm({ stereo })}
      />
      <DialogSelectField
        f="bitDepth"
        label={tx('渲染位深')}
        value={form.bitDepth}
        options={BIT_DEPTHS}
        onChange={(bitDepth) => setForm({ bitDepth })}
      />
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={form.withInserts}
          onChange={(event) => setForm({ withInserts: event.target.checked })}
        />
        {tx('带插入效果')}
      </label>
      <div ref={result}>{reply && path === project.path && <AafResult r={reply} />}</div>
    </>
  );
}

export function AafAction() {
  const form = useProducePanel((panel) => panel.aaf);
  const busy = useProducePanel((panel) => panel.aafBusy);
  const progress = useAafResult((result) => result.progress);
  // An empty choice is named before a wrong timecode when both apply. Without a choice of one's
  // own, the length is undefined and the first test doesn't hold.
  const why = form.tracks?.length === 0 ? tx('没有选轨道') : isTimecode(form) ? null : tx('时间码写得不对');
  // The request is built here only to see whether it comes out as null; its result is dropped, and
  // the real export starts in exportAaf.
  return (
    <ExportAction
      act="export-aaf"
      label={tx('导出 AAF')}
      busy={busy}
      progress={progress}
      disabled={!canRunMusicTools() || aafRequest(form, '', 'x') === null}
      why={why}
      onRun={() => void exportAaf()}
      onCancel={cancelAaf}
    />
  );
}

/*
 * Draws the bar above the lanes, with the song's title, playback controls, place, length, notices
 * and panel switches. Saved values come from the project's row in the mirror, the rest from the
 * session, arrangement and panel stores. Edits go out through session functions or a transaction,
 * and the text fields take up the new value when it returns as a prop. The playhead goes another
 * way: its place is written straight into the DOM on frames, and only whether it plays becomes
 * React state. Registers supply further controls and the menu's entries.
 */
import { fromEnglish, tx } from '@lumivane/core/i18n';
import { barAt, bpmAt, buildBarMap, meterAt, PROJECT_ROW, type ProjectRow, tempoSegments } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import {
  Ellipsis,
  Eye,
  LoaderCircle,
  Metronome,
  PanelBottom,
  PanelLeft,
  PanelRight,
  Pause,
  Play,
  Repeat,
  SkipBack,
  Sparkles,
  VolumeX,
} from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { IconButton, isComposing, PopupMenu } from '../../kit/controls/index.ts';
import { bindingOf, formatShortcut } from '../../kit/shortcuts/index.ts';
import { musicFrames } from '../canvas/index.ts';
import { useRow } from '../mirror/index.ts';
import { libraryPages, projectMenu, sidePanels, transportParts } from '../places/index.ts';
import {
  canEditProject,
  isMusicReadOnly,
  renameProject,
  reportMusicError,
  seekToTick,
  setTransport,
  togglePlay,
  useMusicSession,
} from '../session/index.ts';
import { EDITOR_AREAS, type Panel, showPanel, useArrangeView, usePanels } from '../state/index.ts';

/**
 * Cuts off below a tenth instead of rounding, so no time shows before it is reached: 75.38 seconds
 * give 1 minute, 15 seconds and 3 tenths, "1:15.3".
 */
const clock = (seconds: number) => {
  const minutes = Math.floor(seconds / 60);
  const rest = Math.floor(seconds % 60);
  return `${minutes}:${String(rest).padStart(2, '0')}.${Math.floor((seconds % 1) * 10)}`;
};

/** Whether it plays, and the place; written by hand, so that playing draws no view again. */
function Position({ project, row }: { project: ProjectClient; row: ProjectRow }) {
  const place = useRef<HTMLOutputElement>(null);
  const speed = useRef<HTMLSpanElement>(null);
  const time = usePanels((panels) => panels.timeMode) === 'time';
  // Built once for each row and not on each frame; the frame callback below only looks places up
  // in them.
  const { map, tempo } = useMemo(() => {
    const bars = buildBarMap(row.timelineMap, row.metadata.ppq);
    return { map: bars, tempo: tempoSegments(row.timelineMap, bars) };
  }, [row]);
  useEffect(() => {
    // React renders both elements without children, so it leaves the text written here alone. The
    // text node is kept and changed only when its text differs, which spares the DOM on frames
    // where nothing moved.
    const write = (element: HTMLElement | null, text: string) => {
      const shown = element?.firstChild;
      if (!(shown instanceof Text)) element?.replaceChildren(text);
      else if (shown.data !== text) shown.data = text;
    };
    const show = () => {
      const { tick, seconds } = project.playhead.read();
      // A tick below 0 counts as the song's start, here and in the tempo lookup below.
      const { bar, tickInBar } = barAt(map, Math.max(0, tick));
      const { numerator, denominator } = meterAt(map, bar);
      // Counts in units of the meter's denominator, from 1. In 6/8 with 480 ticks per quarter,
      // tick 720 of the bar gives 720 * 8 / 1920 = 3, so beat 4 is shown.
      const beat = Math.floor((tickInBar * denominator) / (4 * map.ppq)) + 1;
      write(place.current, time ? clock(seconds) : `${bar}.${beat}`);
      // The tempo is rounded to one decimal, so 119.96 shows as 120.
      write(speed.current, `${Math.round(bpmAt(tempo, Math.max(0, tick)) * 10) / 10} · ${numerator}/${denominator}`);
    };
    // Writes once right away, so the place isn't blank until the first frame, and a change of the
    // time mode shows at once.
    show();
    // Both calls return their own undo. The cleanup must run both, or a frame callback would go on
    // with an old map or project.
    const ends = [musicFrames.onFrame(show), musicFrames.follow(project.playhead)];
    return () => {
      for (const end of ends) end();
    };
  }, [project, map, tempo, time]);
  return (
    <button
      type="button"
      className="mu-place"
      title={time ? tx('改为显示小节') : tx('改为显示时间')}
      onClick={() => usePanels.setState({ timeMode: time ? 'bars' : 'time' })}
    >
      <output ref={place} />
      <span ref={speed} />
    </button>
  );
}

/**
 * Turns the playhead into a single boolean. Setting the same value again changes no state, so a
 * moving playhead doesn't redraw the bar through this hook.
 */
function usePlaying(project: ProjectClient): boolean {
  const [playing, setPlaying] = useState(false);
  useEffect(() => {
    const look = () => setPlaying(project.playhead.read().playing);
    // Reads the state before any notice comes, for a project that already plays when this mounts.
    look();
    return project.playhead.subscribe(look);
  }, [project]);
  return playing;
}

function Title({ title, readOnly }: { title: string; readOnly: boolean }) {
  const [text, setText] = useState(title);
  // A title that changes elsewhere replaces the draft, including what is typed but not yet
  // committed.
  useEffect(() => setText(title), [title]);
  const commit = async () => {
    const next = text.trim();
    // An empty title, an unchanged one or a refused rename brings the stored title back. With
    // "Song" stored, " Song " trims to the same title, so nothing is renamed and the spaces go.
    if (next === title || !next || !(await renameProject(next))) setText(title);
  };
  return (
    <input
      className="mu-title"
      aria-label={tx('工程标题')}
      value={text}
      maxLength={80}
      readOnly={readOnly}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => void commit()}
      onKeyDown={(event) => {
        // While an input method is composing, Enter and Escape belong to it and must neither
        // commit nor reset the title.
        if (isComposing(event)) return;
        // Enter only leaves the field; the blur handler commits, so both ways out share one path
        // and the rename runs once.
        if (event.key === 'Enter') event.currentTarget.blur();
        if (event.key !== 'Escape') return;
        // Keeps Escape from key handlers further up, as here it only drops the draft. The field
        // keeps the focus.
        event.stopPropagation();
        setText(title);
      }}
    />
  );
}

/**
 * In the order in which the buttons appear. The labels are functions, so their text is looked up
 * on each draw and not once when the module loads.
 */
const PANEL_BUTTONS: [panel: Panel, icon: typeof PanelLeft, label: () => string][] = [
  ['library', PanelLeft, () => tx('资源库')],
  ['editors', PanelBottom, () => tx('编辑器')],
  ['inspector', PanelRight, () => tx('检查器')],
  ['ai', Sparkles, () => tx('AI')],
];

/**
 * The editors are always offered. The library needs a page or a side panel of its own, and the
 * other two need a registered side panel, so no button opens a panel that nothing fills.
 */
const offered = (panel: Panel) =>
  panel === 'editors' ||
  (panel === 'library' && libraryPages.all().length > 0) ||
  sidePanels.all().some(({ id }) => id === panel);

/** How many bars the song has; the engine refuses fewer than its content needs. */
function SongLength({ project, bars }: { project: ProjectClient; bars: number }) {
  const [text, setText] = useState(String(bars));
  useEffect(() => setText(String(bars)), [bars]);
  const commit = async () => {
    const totalBars = Math.round(Number(text));
    // An empty field must be caught by its text, since Number('') is 0 and not NaN. "abc" gives
    // NaN, which fails the comparison too. "12.6" counts as 13.
    const given = text.trim() !== '' && totalBars >= 1;
    if (!given || totalBars === bars) {
      // Also tidies input that means the current length: with 13 bars, "12.6" turns back into
      // "13".
      setText(String(bars));
      return;
    }
    const options = { actor: 'human', label: tx('改总小节数') };
    // On success the field waits for the new count to arrive as a prop. A refusal changes no prop,
    // so the old number has to be put back by hand.
    await project.transact([{ cmd: 'setTotalBars', totalBars }], options).catch((error) => {
      setText(String(bars));
      reportMusicError(error);
    });
  };
  return (
    <label className="mu-length" title={tx('总小节数')}>
      <input
        aria-label={tx('总小节数')}
        inputMode="numeric"
        value={text}
        disabled={!canEditProject()}
        onChange={(event) => setText(event.target.value)}
        onBlur={() => void commit()}
        onKeyDown={(event) => {
          if (event.key === 'Enter') event.currentTarget.blur();
          if (event.key !== 'Escape') return;
          event.stopPropagation();
          // Resetting the draft is enough to cancel: a later blur finds the same count and sends
          // nothing.
          setText(String(bars));
        }}
      />
      <span>{tx('小节')}</span>
    </label>
  );
}

/** How far the sounds are for which a start waits. */
function Preparing({ project }: { project: ProjectClient }) {
  const [progress, setProgress] = useState({ done: 0, total: 0 });
  useEffect(
    () =>
      project.onPrepare(({ tracks }) => {
        // Adds up one field over all tracks: tracks at 3 of 8 and 1 of 2 show as 4 of 10.
        const sum = (field: 'done' | 'total') => tracks.reduce((all, track) => all + track[field], 0);
        setProgress({ done: sum('done'), total: sum('total') });
      }),
    [project],
  );
  // Nothing shows before the first report, or when there is nothing to load.
  if (progress.total === 0) return null;
  return (
    <span className="mu-preparing" role="status">
      {tx('载入音色 {done}/{total}', progress)}
    </span>
  );
}

/** What always shows above the lanes. */
export function TransportBar({ project }: { project: ProjectClient }) {
  // Missing as long as the mirror has no project row; the bar then stays empty but keeps its
  // element.
  const row = useRow(project.mirror, 'project', PROJECT_ROW);
  const playing = usePlaying(project);
  const pending = useMusicSession((session) => session.playPending);
  // A string is the reason why there is no sound, null means none is noted. Either a reason or
  // nullAudio brings up the notice below, but a read-only session shows its own notice instead.
  const silent = useMusicSession((session) => session.silent);
  const nullAudio = useMusicSession((session) => session.status?.nullAudio === true);
  const readOnly = useMusicSession(isMusicReadOnly);
  const loop = useArrangeView((view) => view.loop);
  const loopOn = useArrangeView((view) => view.loopOn);
  const metronome = useArrangeView((view) => view.metronome);
  const panels = usePanels((layout) => layout.panels);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // This return has to stay below all hooks, since React needs the same hooks in the same order on
  // each draw.
  if (!row) return <div className="mu-transport" />;

  const playLabel = `${playing ? tx('停止') : tx('播放')} (${formatShortcut(bindingOf('music.play'))})`;
  return (
    <div className="mu-transport" role="toolbar" aria-label={tx('播放控制')} data-keeps={EDITOR_AREAS}>
      <IconButton
        label={tx('工程菜单')}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          // The menu opens 4 pixels below the button, aligned with its left edge.
          setMenu({ x: left, y: bottom + 4 });
        }}
      >
        <Ellipsis size={17} aria-hidden />
      </IconButton>
      <Title title={row.metadata.title} readOnly={readOnly} />
      <span className="mu-panel-gap" />
      <IconButton label={tx('回到开头')} onClick={() => void seekToTick(0)}>
        <SkipBack size={16} aria-hidden />
      </IconButton>
      <IconButton label={playLabel} className="mu-play" onClick={() => void togglePlay()}>
        {pending > 0 ? (
          <LoaderCircle size={18} className="spin" aria-hidden />
        ) : playing ? (
          <Pause size={18} aria-hidden />
        ) : (
          <Play size={18} aria-hidden />
        )}
      </IconButton>
      {pending === 2 && <Preparing project={project} />}
      {transportParts.all().map(({ id, component: Part }) => (
        <Part key={id} project={project} />
      ))}
      <IconButton
        label={loop ? tx('循环') : tx('循环：先在标尺上划出一段')}
        pressed={loopOn}
        disabled={!loop}
        onClick={() => void setTransport(project, { loopOn: !loopOn })}
      >
        <Repeat size={16} aria-hidden />
      </IconButton>
      <IconButton
        label={tx('节拍器')}
        pressed={metronome}
        onClick={() => void setTransport(project, { metronome: !metronome })}
      >
        <Metronome size={16} aria-hidden />
      </IconButton>
      <Position project={project} row={row} />
      <SongLength project={project} bars={row.timelineMap.totalBars} />
      {readOnly && (
        <span className="mu-silent" title={tx('录好的示例没有声音，也不能修改')} role="status">
          <Eye size={15} aria-hidden />
          {tx('只读示例')}
        </span>
      )}
      {!readOnly && (silent !== null || nullAudio) && (
        <span
          className="mu-silent"
          title={silent === null ? tx('引擎没有用声音设备') : fromEnglish(silent)}
          role="status"
        >
          <VolumeX size={15} aria-hidden />
          {tx('没有声音输出')}
        </span>
      )}
      <span className="mu-panel-gap" />
      <span className="mu-panel-buttons">
        {PANEL_BUTTONS.filter(([panel]) => offered(panel)).map(([panel, PanelIcon, label]) => (
          <IconButton
            key={panel}
            label={label()}
            pressed={panels[panel]}
            onClick={() => showPanel(panel, !panels[panel])}
          >
            <PanelIcon size={16} aria-hidden />
          </IconButton>
        ))}
      </span>
      {menu && (
        <PopupMenu
          {...menu}
          label={tx('工程菜单')}
          items={projectMenu.all().flatMap(({ items }) => items(project))}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  );
}

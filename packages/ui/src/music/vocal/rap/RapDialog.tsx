/*
 * Gathers the rap tools for one track and a range of bars in a single dialog. RapDialog owns the
 * range and hands it down, while pattern, micro timing, busy state and results live in the shared
 * useRapTools store. The buttons pass the track and range to the tool functions, and a plan found
 * in the store is drawn bar by bar. Without the flow pattern capability that panel gives way to a
 * note, but the slot editor stays.
 */
import { translated, tx } from '@lumivane/core/i18n';
import { type BarMap, MOST_SLOPE } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { DialogNumberField, DialogSelectField, MusicDialog } from '../../dialogs/index.ts';
import { canEditProject, canRunMusicTools, useMissingCapability } from '../../session/index.ts';
import { useVocalCapabilities } from '../../singers/index.ts';
import { clamp, type DialogRecord, useRecording } from '../../state/index.ts';
import { barMapOf, chosenBars, slotsOf } from './bars.ts';
import { FlowDots } from './FlowDots.tsx';
import { type FlowPlan, MICRO_RANGES, type MicroTiming } from './patterns.ts';
import { RapAnalysis } from './RapAnalysis.tsx';
import { SlotEditor } from './SlotEditor.tsx';
import {
  analyzeRap,
  applyFlowPattern,
  cancelFlowPattern,
  loadFlowPatterns,
  setRapSlope,
  useRapTools,
} from './tools.ts';

/**
 * A function rather than a constant, so that tx runs when the panel renders and not once when the
 * module loads.
 */
const STYLES = (): [string, string][] => [
  ['', tx('按模板')],
  ['grid', tx('贴着网格')],
  ['late', tx('重音拖后')],
  ['random', tx('随机抖动')],
];

/**
 * Turns a planned syllable into a hit that FlowDots can draw. A null stress counts as 0, the weak
 * dot, and sub 1, the second syllable of a roll, sets the roll mark.
 */
const hitOf = ({ slot, stress, sub }: FlowPlan['planned'][number]) => ({
  slot,
  stress: stress ?? 0,
  roll: sub === 1,
});

/**
 * The preview button passes true as the last argument of applyFlowPattern, the apply button false.
 * Only applying also asks canEditProject, so a preview is open to somebody who may not edit. While
 * busy is 'apply', cancel takes the place of all three buttons.
 */
function PatternPanel({ map, trackId, bars }: { map: BarMap; trackId: string; bars: [number, number] }) {
  const { patterns, patternId, replace, micro, busy, applied } = useRapTools();
  // The returned function is the effect's cleanup: cancelFlowPattern runs when the panel unmounts,
  // be it that the dialog closes or that the capability goes missing.
  useEffect(() => {
    void loadFlowPatterns();
    return cancelFlowPattern;
  }, []);
  // Any busy value blocks applying, not just 'apply'.
  const canApply = patternId !== null && busy === null && canRunMusicTools();
  // setState replaces micro as a whole, so the settings that do not change have to be spread in
  // again.
  const setMicro = (change: Partial<MicroTiming>) => useRapTools.setState({ micro: { ...micro, ...change } });
  // Null stands for the pattern's own value, and flowApplyArgs leaves such a setting out. It also
  // clamps to the same MICRO_RANGES that limit the field here.
  const timing = (name: 'swing' | 'pocket' | 'jitter', label: string, unit?: string) => (
    <DialogNumberField
      f={name}
      label={label}
      unit={unit}
      value={micro[name]}
      placeholder={tx('默认')}
      min={MICRO_RANGES[name][0]}
      max={MICRO_RANGES[name][1]}
      onChange={(value) => setMicro({ [name]: value })}
    />
  );
  return (
    <>
      <fieldset className="mu-rap-patterns">
        <legend>{tx('律动模板')}</legend>
        {patterns.map((pattern) => (
          <label key={pattern.id}>
            <input
              type="radio"
              name="rap-pattern"
              checked={pattern.id === patternId}
              onChange={() => useRapTools.setState({ patternId: pattern.id })}
            />
            <span>{translated(pattern.name)}</span>
            <FlowDots pattern={pattern} />
            <small>{tx('{n} 个音节', { n: pattern.syllablesPerCycle })}</small>
          </label>
        ))}
      </fieldset>
      <DialogSelectField
        f="groove"
        label={tx('律动风格')}
        value={micro.groove ?? ''}
        options={STYLES()}
        onChange={(groove) => setMicro({ groove: groove || undefined })}
      />
      {timing('swing', tx('摇摆幅度'))}
      {timing('pocket', tx('靠前或靠后'), 'tick')}
      {timing('jitter', tx('抖动幅度'), 'tick')}
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={replace}
          onChange={(event) => useRapTools.setState({ replace: event.target.checked })}
        />
        {tx('覆盖范围里的旋律')}
      </label>
      <div className="mu-rap-acts">
        {busy === 'apply' ? (
          <button type="button" className="btn s" onClick={cancelFlowPattern}>
            {tx('取消')}
          </button>
        ) : (
          <>
            <button type="button" className="btn s" onClick={() => void analyzeRap(trackId, ...bars)}>
              {tx('分析')}
            </button>
            <button
              type="button"
              className="btn s"
              disabled={!canApply}
              onClick={() => void applyFlowPattern(trackId, ...bars, true)}
            >
              {tx('预演')}
            </button>
            <button
              type="button"
              className="btn p"
              disabled={!canApply || !canEditProject()}
              onClick={() => void applyFlowPattern(trackId, ...bars, false)}
            >
              {tx('套用')}
            </button>
          </>
        )}
      </div>
      {applied && (
        <output>
          {applied.notes !== null && tx('{n} 个音节', { n: applied.notes })}
          {applied.micro && ` · ${tx('{n} 个音节有偏移（最大 {max} tick）', { ...applied.micro })}`}
          {[...Map.groupBy(applied.planned, ({ bar }) => bar)].map(([bar, hits]) => (
            <div key={bar} className="mu-rap-kv">
              <span>{tx('第 {n} 小节', { n: bar })}</span>
              <FlowDots pattern={{ slotsPerBar: slotsOf(map, bar).slotsPerBar, slots: [hits.map(hitOf)] }} />
              <span>{hits.map(({ text }) => text ?? '·').join(' ')}</span>
            </div>
          ))}
          {applied.warnings.map((warning) => (
            <p key={warning} className="mu-dl-warn">
              {warning}
            </p>
          ))}
        </output>
      )}
      <RapAnalysis />
    </>
  );
}

/** Lets each word rise or fall, by so much a beat. */
function SlopeField({ trackId, bars }: { trackId: string; bars: [number, number] }) {
  // Kept here and not in the store, so it starts at 0 each time the field mounts. A null from the
  // number field is ignored and the last slope stays.
  const [slope, setSlope] = useState(0);
  const busy = useRapTools((tools) => tools.busy !== null);
  return (
    <div className="mu-rap-kv">
      <DialogNumberField
        f="slope"
        label={tx('语调斜率')}
        unit={tx('半音 / 拍')}
        value={slope}
        min={-MOST_SLOPE}
        max={MOST_SLOPE}
        step={0.5}
        onChange={(value) => value !== null && setSlope(value)}
      />
      <button
        type="button"
        className="btn s"
        disabled={busy || !canRunMusicTools() || !canEditProject()}
        onClick={() => void setRapSlope(trackId, ...bars, slope)}
      >
        {tx('写进这些小节')}
      </button>
    </div>
  );
}

/** Rhythm and words of rap. The patterns are the engine's, the slots need nobody. */
export function RapDialog(props: { project: ProjectClient; dialog: DialogRecord; onClose: () => void }) {
  const { project, dialog, onClose } = props;
  // The cast checks nothing: whoever opens the dialog must put a trackId in the record.
  const { trackId } = dialog as unknown as { trackId: string };
  // The initializer runs on the first render only. A selection or loop changed later does not move
  // the range, which from then on belongs to the two fields.
  const [bars, setBars] = useState(() => chosenBars(project, trackId));
  const missing = useMissingCapability('flowPatterns');
  const rap = useVocalCapabilities(project, trackId)?.rap;
  const map = barMapOf(project);
  const { totalBars } = map;
  // The two fields push each other to keep first at or before last. From [3, 5], a start of 7
  // gives [7, 7], and an end of 2 gives clamp(3, 1, 2) = 2, so [2, 2]. SlotEditor relies on this
  // order when it lists last - first + 1 bars.
  const [first, last] = bars;
  // The button for this is disabled unless rap.f0Curve is set, the same flag that shows
  // SlopeField.
  const showIntonation = () => {
    useRecording.setState({ lane: 'expr.intonation' });
    onClose();
  };
  return (
    <MusicDialog name="rap" title={tx('说唱工具')} onClose={onClose}>
      <DialogNumberField
        f="from"
        label={tx('从第几小节')}
        value={first}
        min={1}
        max={totalBars}
        onChange={(bar) => bar !== null && setBars([Math.round(bar), Math.max(last, Math.round(bar))])}
      />
      <DialogNumberField
        f="to"
        label={tx('到第几小节')}
        value={last}
        min={1}
        max={totalBars}
        onChange={(bar) => bar !== null && setBars([clamp(first, 1, Math.round(bar)), Math.round(bar)])}
      />
      {missing ? (
        <p className="mu-dl-note">{tx('{why}，所以没有律动模板；槽位照样可以写。', { why: missing })}</p>
      ) : (
        <PatternPanel map={map} trackId={trackId} bars={bars} />
      )}
      {rap && (
        <div className="mu-rap-kv">
          <span title={rap.note}>{rap.f0Curve ? tx('支持说话语流') : tx('不支持说话语流')}</span>
          <button type="button" className="btn s" disabled={!rap.f0Curve} onClick={showIntonation}>
            {tx('语调车道')}
          </button>
        </div>
      )}
      {rap?.f0Curve && <SlopeField trackId={trackId} bars={bars} />}
      <SlotEditor project={project} trackId={trackId} bars={bars} />
    </MusicDialog>
  );
}

/*
 * Switches a live stream that tells other programs on this computer where the song plays, and
 * shows its address, listeners and counters. The state is shared through useSyncStream:
 * StreamControls refreshes it on a timer, and the smaller parts each read their own piece. Options
 * are edited apart from those the running stream uses, so a change waits until the stream is
 * started again. Without an open song, only a way to the library is shown.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { copyText } from '../../kit/controls/index.ts';
import { DialogSelectField, RangedNumberRow } from '../dialogs/index.ts';
import { canRunMusicTools, reportMusicError, useMissingCapability, useMusicSession } from '../session/index.ts';
import { refreshSyncStream, type StreamOptions, setSyncStream, useSyncStream } from './stream.ts';

const LOOK_MS = 2000;
/**
 * Bounds for both the stream's own port and the OSC port; the ports below 1024 are left to system
 * services.
 */
const PORTS = [1024, 65_535] as const;

/**
 * A function rather than a constant, so the labels are translated on each render and not once on
 * loading. Both 29.97 entries run at the same rate and differ in how timecode is counted, hence
 * the separate value with df.
 */
const RATES = (): [string, string][] => [
  ['23.976', tx('{n}（NTSC）', { n: '23.976' })],
  ['24', '24'],
  ['25', '25'],
  ['29.97', tx('{n}（NTSC）', { n: '29.97' })],
  ['29.97df', tx('{n}（NTSC 与丢帧）', { n: '29.97' })],
  ['30', '30'],
];

/**
 * Touches only the edited options, not active, which is how StreamControls can tell that a restart
 * is due.
 */
const setOptions = (change: Partial<StreamOptions>) =>
  useSyncStream.setState(({ opts }) => ({ opts: { ...opts, ...change } }));

/**
 * The second argument asks for a new token; the restart button in StreamControls leaves it out.
 */
const RenewToken = () => (
  <button
    type="button"
    className="btn s"
    title={tx('旧连接会断开，需要用新地址重新连接')}
    onClick={() => void setSyncStream(true, true)}
  >
    {tx('更换令牌')}
  </button>
);

function Address({ url }: { url: string | null }) {
  const [open, setOpen] = useState(false);
  const copied = useSyncStream((stream) => stream.copied);
  // The stream can be on with no address known here, as the token is shown only on starting.
  // Renewing it is then the way to get an address. This return has to stay below the hooks, which
  // must run in the same order on each render.
  if (url === null)
    return (
      <>
        <p className="mu-dl-note">{tx('令牌只在开启时显示，点「更换令牌」获取')}</p>
        <p className="mu-dl-check">
          <RenewToken />
        </p>
      </>
    );
  // Copies the full address even while the token is hidden on screen. The mark for a finished copy
  // sits in the shared store and is set only on success; a failure is reported instead.
  const copy = () => copyText(url).then(() => useSyncStream.setState({ copied: true }), reportMusicError);
  // Hides everything from token= to the end, so ?token=abc&x=1 shows as ?token=…, including
  // whatever follows the token.
  return (
    <>
      <small>{tx('连接地址')}</small>
      <code className="mu-dl-address">{open ? url : url.replace(/token=.*/, 'token=…')}</code>
      <p className="mu-dl-check">
        <button type="button" className="btn s" onClick={() => void copy()}>
          {copied ? tx('已复制') : tx('复制')}
        </button>
        <button type="button" className="btn s" onClick={() => setOpen(!open)}>
          {open ? tx('隐藏令牌') : tx('显示令牌')}
        </button>
        <RenewToken />
      </p>
    </>
  );
}

function Connections() {
  const connections = useSyncStream((stream) => stream.connections);
  if (connections.length === 0)
    return (
      <p className="mu-dl-note">
        {tx('暂无连接')}
        {tx('：')}
        {tx('把上面的连接地址交给要同步的软件')}
      </p>
    );
  // Only an explicit false counts as not subscribed; undefined says nothing. Parts that don't
  // apply become false and are filtered out before joining, so no stray separator is left.
  return (
    <>
      <h4>{tx('已连接的软件（{n}）', { n: connections.length })}</h4>
      <ul className="mu-dl-list">
        {connections.map(({ id, subscribed, sent, dropped }) => (
          <li key={id}>
            {tx('本机应用 #{n}', { n: id })}
            <small>
              {[
                subscribed === false && tx('未订阅'),
                tx('已发 {n}', { n: sent }),
                dropped > 0 && tx('丢弃 {n}', { n: dropped }),
              ]
                .filter(Boolean)
                .join(' · ')}
            </small>
          </li>
        ))}
      </ul>
    </>
  );
}

/**
 * 3725 seconds give 1.03, 2.08 and 5, which are floored and padded to 01:02:05. Hours don't wrap
 * at 24: 360000 seconds read 100:00:00.
 */
const clock = (seconds: number) =>
  [seconds / 3600, (seconds / 60) % 60, seconds % 60]
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':');

/** What has gone through the stream since it began. */
function Details() {
  const counters = useSyncStream((stream) => stream.counters);
  if (!counters) return null;
  const { seconds, connections, refused, sent, dropped } = counters;
  // The connections here are a running count, unlike the list above, which holds those that are
  // open now. The labels also serve as keys, so they must differ from each other in every
  // language.
  const rows: [string, string | number][] = [
    [tx('开启了'), clock(seconds)],
    [tx('连接过'), connections],
    [tx('令牌不对，没让连'), refused],
    [tx('发出的消息'), sent],
    [tx('对方太慢，丢弃的消息'), dropped],
  ];
  return (
    <details className="mu-dl-more" data-sec="stream-counters">
      <summary>{tx('运行详情')}</summary>
      <ul className="mu-dl-list">
        {rows.map(([label, value]) => (
          <li key={label}>
            {label}
            <small>{value}</small>
          </li>
        ))}
      </ul>
    </details>
  );
}

function NoSong() {
  // Closes the settings in the same step, as they may be what this is shown in.
  const go = () => useAppStore.setState({ settingsOpen: false, mode: 'music', screen: 'library' });
  return (
    <p className="mu-dl-check">
      {tx('未打开工程')}
      <button type="button" className="btn s" onClick={go}>
        {tx('去打开工程')}
      </button>
    </p>
  );
}

/** Switches the stream, and tells who listens to it. */
export function StreamControls() {
  const hasSong = useMusicSession((session) => session.project !== null);
  const { opts, on, busy, error, url, active, connections } = useSyncStream();
  const missing = useMissingCapability('syncStream');
  // Looks once right away and then every LOOK_MS, also while the stream is off, so the switch
  // follows changes made elsewhere. The timer stops when the song closes, the capability goes or
  // the controls unmount.
  useEffect(() => {
    if (missing !== null || !hasSong) return undefined;
    void refreshSyncStream();
    const timer = setInterval(() => void refreshSyncStream(), LOOK_MS);
    return () => clearInterval(timer);
  }, [missing, hasSong]);
  // Stands after the effect because hooks may not be skipped; the effect does its own check for a
  // song.
  if (!hasSong) return <NoSong />;
  // Compares by value through JSON, which also depends on the order of keys; setOptions keeps that
  // order by spreading the old options first. With 20 active, setting hz to 30 brings up the hint,
  // and going back to 20 removes it.
  const changed = on && active !== null && JSON.stringify(active) !== JSON.stringify(opts);
  const n = connections.length;
  // Zero has a meaning in two options. Port 0 stands for automatic and shows as an empty field,
  // and clearing the field writes 0 again. An osc of 0 means off, so ticking the box stores 9000
  // and unticking it forgets the chosen port. A cleared hz falls back to 20.
  return (
    <>
      <p className="mu-dl-note">{missing ?? tx('告诉这台电脑上的别的软件歌播到了哪里。')}</p>
      <label className="mu-dl-check">
        <input
          type="checkbox"
          role="switch"
          className="switch"
          checked={on}
          aria-checked={on}
          aria-label={tx('实时同步流')}
          disabled={busy || missing !== null || !canRunMusicTools()}
          onChange={(event) => void setSyncStream(event.target.checked)}
        />
        {on && (n > 0 ? tx('运行中 · {n} 个连接', { n }) : tx('运行中 · 暂无连接'))}
        {error && (
          <span role="alert" className="mu-dl-warn">
            {tx('启动失败：{e}', { e: error })}
          </span>
        )}
      </label>
      {on && <Address url={url} />}
      {on && <Connections />}
      {on && <Details />}
      {changed && (
        <p className="mu-dl-check">
          <span title={tx('重新开启后才会生效')}>{tx('选项已修改')}</span>
          <button type="button" className="btn s" disabled={busy} onClick={() => void setSyncStream(true)}>
            {tx('重新开启以生效')}
          </button>
        </p>
      )}
      <details className="mu-dl-more">
        <summary>{tx('选项')}</summary>
        <DialogSelectField
          f="fps"
          label={tx('时间码帧率')}
          value={opts.fps}
          options={RATES()}
          onChange={(fps) => setOptions({ fps })}
        />
        <RangedNumberRow
          f="hz"
          label={tx('位置刷新率')}
          unit={tx('次/秒')}
          value={opts.hz}
          limits={[1, 60]}
          placeholder="20"
          onChange={(hz) => setOptions({ hz: hz ?? 20 })}
        />
        <RangedNumberRow
          f="port"
          label={tx('端口')}
          value={opts.port || null}
          limits={PORTS}
          placeholder={tx('自动')}
          onChange={(port) => setOptions({ port: port ?? 0 })}
        />
        <label className="mu-dl-check" title={tx('开流时对每个音频片段做一次起音检测')}>
          <input
            type="checkbox"
            checked={opts.transients}
            onChange={(event) => setOptions({ transients: event.target.checked })}
          />
          {tx('包含音频瞬态事件')}
        </label>
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={opts.osc > 0}
            onChange={(event) => setOptions({ osc: event.target.checked ? 9000 : 0 })}
          />
          {tx('同时发送 OSC')}
        </label>
        {opts.osc > 0 && (
          <RangedNumberRow
            f="osc"
            label={tx('发往本机 UDP 端口')}
            value={opts.osc}
            limits={PORTS}
            placeholder="9000"
            onChange={(osc) => setOptions({ osc: osc ?? 9000 })}
          />
        )}
      </details>
    </>
  );
}

/** Tells other programs live where the song plays. */
export function StreamSection() {
  return (
    <section data-sec="stream" className="mu-dl-report">
      <h3>{tx('实时同步流')}</h3>
      <StreamControls />
    </section>
  );
}

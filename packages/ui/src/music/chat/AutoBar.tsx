/*
 * Renders a strip that tells how a song's unattended run stands and lets the person take over or
 * resume it. The conversation's session says whether a run is at work and at which stage; the
 * status in the panel store says how far the song itself is, and counts only while that song is
 * the open project. The consent to pass stuck stages is kept in a module-level map by song, so it
 * outlives the component. It reaches the engine when ticked on a started song, when a stage
 * begins, or before a resume.
 */
import { tx } from '@lumivane/core/i18n';
import type { StageStatus } from '@lumivane/core/music';
import { WandSparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import { sendTurn, setChatOptions, useSession } from '../../agents/chat/index.ts';
import type { ChatViewProps } from '../../agents/chat-places/index.ts';
import { fmtDuration, useSeconds } from '../../agents/thread/index.ts';
import { folderOf } from '../../agents/zarize/index.ts';
import { reportMusicError, useMissingCapability, useMusicSession } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';
import { askStatus, setUnattendedStall, stageName } from './stages.ts';

/** So long a run may take to begin with its stages once it has been started. */
const BEGINNING_MS = 20_000;
/** Songs whose stages may be passed as soon as they begin. */
const wishes = new Map<string, boolean>();

/** How far the song is, as eight pieces of a line. */
function Steps({ done, at, total }: { done: number; at: number; total: number }) {
  // `at` counts from one. With `at` 3, `done` 2 and `total` 8, pieces 0 and 1 are done, piece 2 is
  // the present one and the rest stay plain.
  return (
    <span className="mu-auto-steps" aria-hidden>
      {Array.from({ length: total }, (_, index) => (
        <i key={index} data-state={index < done ? 'done' : index + 1 === at ? 'now' : undefined} />
      ))}
    </span>
  );
}

function Consent({ song, status }: { song: string; status: StageStatus | null }) {
  // The map is read only at mounting, so `Bar` gives this a key by song; otherwise one song's wish
  // would show for the next.
  const [wish, setWish] = useState(wishes.get(song) ?? false);
  // Once the song is started, the engine's policy decides the box and a click shows only when the
  // status brings it back. Until then there is just the wish.
  const given = status?.started ? status.policy.unattendedStall : wish;
  function choose(on: boolean): void {
    // A refusal is stored too, so that `has` finds it and the next stage sends `false` to the
    // engine.
    wishes.set(song, on);
    setWish(on);
    if (status?.started) void setUnattendedStall(on).catch(reportMusicError);
  }
  return (
    <label
      className="mu-auto-consent"
      title={tx('有检查一直过不去时，不停下来等你，直接进下一阶段。没有这个许可，全自动会在第一个过不去的地方停下')}
    >
      <input type="checkbox" checked={given} onChange={(event) => choose(event.target.checked)} />
      {tx('卡住时替我放行')}
    </label>
  );
}

/**
 * At least a second, since a start later than the last tick would give a negative time.
 */
const RunTime = ({ since }: { since: number }) => fmtDuration(Math.max(1000, useSeconds(true) - since));

/** Above the composer while full auto is on: what it is at, where the song stands, and how it goes on. */
export function AutoBar({ sessionKey }: ChatViewProps) {
  const song = useSession(sessionKey, (session) => session.music);
  const isOn = useSession(sessionKey, ({ auto, engine }) => auto === true && engine !== 'harness');
  return song && isOn ? <Bar sessionKey={sessionKey} song={song} /> : null;
}

function Bar({ sessionKey, song }: { sessionKey: string; song: string }) {
  const running = useSession(sessionKey, (session) => session.running);
  const run = useSession(sessionKey, (session) => session.autoRun);
  const isOpen = useMusicSession((session) => session.project?.path === song);
  const missing = useMissingCapability('stages');
  // A run still noted in the session counts as at work only while the session itself is running.
  const atWork = running && run?.state === 'running' ? run : undefined;
  const known = useProducePanel((panel) => panel.orch);
  const status = isOpen ? known : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are the moments at which it changes
  useEffect(() => void askStatus(), [song, running, atWork?.stage]);

  // Sends a wish made before the start, and again with each new stage. Without an entry the
  // engine's policy stays as it is. Resumed runs are left out, as `resume` has already given the
  // consent.
  useEffect(() => {
    if (!atWork?.stage || atWork.resumed || !wishes.has(song)) return;
    void setUnattendedStall(wishes.get(song)!, BEGINNING_MS).catch(reportMusicError);
  }, [atWork?.stage, atWork?.resumed, song]);

  // The order matters: consent, then folder, then the turn. If the consent is not taken, no turn
  // is sent. The folder is named after the file, so `a/Rain.tessik.json` gives `Rain`.
  async function resume(): Promise<void> {
    wishes.set(song, true);
    // The engine lets a run go on only with this consent.
    if (!(await setUnattendedStall(true))) return reportMusicError(tx('音乐引擎没有收下这个许可，再试一次'));
    // A conversation that begins with this has no folder yet, without which it has no settings either.
    await folderOf(sessionKey, song.replace(/^.*[/\\]/, '').replace(/\.tessik\.json$/i, ''));
    await sendTurn(sessionKey, tx('接着自动'), { resume: true });
  }

  const total = run?.stages ?? 8;
  const stage = atWork?.stage ?? (status?.started ? (status.stage ?? undefined) : undefined);
  // Zero means no stage number yet: the count is hidden, and `Steps` gets -1 as done and marks
  // nothing.
  const at = atWork?.stageNo ?? 0;
  /** The engine lets no run go on without. */
  const waits = atWork?.resumed && atWork.requests === 0 && status?.policy.unattendedStall === false;
  const consent = isOpen && <Consent key={song} song={song} status={status} />;
  if (isOpen && missing) return <div className="mu-auto">{tx('这台电脑上的音乐引擎还不支持全自动')}</div>;
  if (atWork)
    return (
      <div className="mu-auto" role="status">
        <div className="mu-auto-line">
          <WandSparkles size={14} aria-hidden />
          <b>{stage ? stageName(stage) : tx('正在开始…')}</b>
          {at > 0 && <span>{`${at}/${total}`}</span>}
          <span className="mu-auto-figures">
            {waits ? (
              tx('等你同意放行')
            ) : (
              <>
                <RunTime since={atWork.startedAt} /> · {tx('{n} 次请求', { n: atWork.requests })}
              </>
            )}
          </span>
          <button
            type="button"
            className="dial"
            title={tx('全自动停下，之后由你说一句、它做一步')}
            onClick={() => void setChatOptions(sessionKey, { auto: undefined })}
          >
            {tx('接手')}
          </button>
        </div>
        <Steps done={at - 1} at={at} total={total} />
        {consent}
      </div>
    );
  // The conversation is busy, but with no run at work, so there is nothing to tell.
  if (running) return null;
  // Has to come before the tests below: for a song that is not open the status is null, which
  // would pass for one never started.
  if (!isOpen) return <div className="mu-auto">{tx('在音乐模式里打开这首歌，就看得到它做到了哪里')}</div>;
  if (status?.complete)
    return <div className="mu-auto">{tx('这首歌已经走完所有阶段。要改哪里，关掉「全自动」直接说')}</div>;
  if (!status?.started)
    return (
      <div className="mu-auto">
        <p>{tx('说一句要什么歌，它从蓝图一直做到母带，中途不再问你。随时可以停下或接手')}</p>
        {consent}
      </div>
    );
  // Started, unfinished and at rest. The box shows only where consent was given; otherwise the
  // button asks for it and gives it in one press.
  return (
    <div className="mu-auto">
      <div className="mu-auto-line">
        <WandSparkles size={14} aria-hidden />
        <span>{tx('停在「{stage}」', { stage: stageName(stage) })}</span>
        <button
          type="button"
          className="btn p"
          title={
            status.policy.unattendedStall
              ? undefined
              : tx('接着做要你同意：有检查一直过不去时，直接进下一阶段，不停下来等你')
          }
          onClick={() => void resume().catch(reportMusicError)}
        >
          {status.policy.unattendedStall ? tx('接着自动') : tx('同意放行，接着自动')}
        </button>
      </div>
      {status.policy.unattendedStall && consent}
    </div>
  );
}

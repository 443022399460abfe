/*
 * Puts together the settings page for remote access. A single `useRemote` call holds the state,
 * and its result is spread into the sections, so they share one status and one `busy` flag. `open`
 * stands before the actions that can bring the tunnel up: it calls the function it is given with
 * the tunnel choice, either at once or after `OpenQuestion` has been answered.
 */
import './remote.css';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { AuditSection } from './AuditSection.tsx';
import { ControlSection } from './ControlSection.tsx';
import { DevicesSection } from './DevicesSection.tsx';
import { LinesSection } from './LinesSection.tsx';
import { OpenQuestion } from './OpenQuestion.tsx';
import { PairingSection } from './PairingSection.tsx';
import { useRemote } from './use-remote.ts';

/** Lets phones reach this computer: by which roads, which ones, and what each may do. */
export default function RemoteSettings() {
  const view = useRemote();
  const { remote, status, busy, change } = view;
  const [asking, setAsking] = useState<(tunnel: boolean) => void>();
  // Nothing is drawn until the first status has arrived; the sections below rely on having one.
  if (!status) return null;
  const { enabled, running, port, error, tunnel, devices } = status;
  const isNew = devices.length === 0;
  /** The first time the user says whether the internet may come along. */
  const open = (next: (tunnel: boolean) => void) => {
    // Asks only while remote access is off, the tunnel is set to on and no device is paired.
    // Otherwise the present tunnel setting is passed on unasked. The arrow around `next` is needed
    // because React calls a function given to a setter and would store what it returns.
    if (!enabled && tunnel && isNew) setAsking(() => next);
    else next(tunnel);
  };
  const waiting = isNew
    ? tx('正在端口 {port} 上等手机连接', { port })
    : tx('正在端口 {port} 上等手机连接。关掉所有窗口以后 Lumivane 留在后台，手机照样能连', { port });
  const note = running ? waiting : tx('手机、平板在浏览器里打开这台电脑的书库和对话');
  return (
    <>
      <Section>
        <SwitchRow
          label={tx('允许手机远程')}
          note={error ? <span className="remote-problem">{error}</span> : note}
          checked={enabled}
          disabled={busy}
          onChange={(next) => {
            // Turning off names only `enabled`, so this request says nothing about the tunnel.
            if (next) open((withTunnel) => change(remote.set({ enabled: true, tunnel: withTunnel })));
            else change(remote.set({ enabled: false }));
          }}
        />
        {enabled && !running && !busy && (
          <Row label={tx('手机现在连不上')}>
            <button type="button" className="btn s" onClick={() => change(remote.set({ enabled: true }))}>
              {tx('再试一次')}
            </button>
          </Row>
        )}
      </Section>
      <PairingSection {...view} status={status} open={open} />
      {!isNew && <DevicesSection {...view} status={status} />}
      {!isNew && <ControlSection {...view} status={status} />}
      <LinesSection {...view} status={status} />
      <AuditSection {...view} />
      {asking && (
        <OpenQuestion
          onDone={(openTunnel) => {
            setAsking(undefined);
            // Null means the question was dismissed: the waiting function is never called, so
            // neither remote access nor a code follows.
            if (openTunnel !== null) asking(openTunnel);
          }}
        />
      )}
    </>
  );
}

/*
 * Lists the other computers in the settings, with their state, and lets the user connect or
 * disconnect one. Hosts and the assignment of bots to them come from the bots store, and
 * `connectOthers` is called on mount and again on a retry. Disconnecting passes through a
 * confirmation, which `leaving` holds open.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, Row, Section } from '../../kit/controls/index.ts';
import { ConnectComputerDialog } from '../list/index.ts';
import { botErrorText, connectOthers, type HostView, useBotsStore } from '../store/index.ts';

/**
 * The order counts: a cancelled pairing wins over being online, and an error shows only for a
 * computer that is neither.
 */
function stateOf({ online, revoked, error, bots }: HostView & { bots: number }): string {
  if (revoked) return tx('那台电脑已经取消了配对');
  if (online) return tx('正连着 · {n} 个 Bot', { n: bots });
  return error ?? tx('正在连接…');
}

/** The other computers whose bots show here. */
export function BotComputers() {
  const links = useAppStore(({ platform }) => platform?.botLinks);
  const { hosts, via, linksError } = useBotsStore();
  const [isConnecting, setConnecting] = useState(false);
  const [leaving, setLeaving] = useState<{ id: string; name: string }>();
  // `void` keeps the effect from returning anything, which React would take for a cleanup
  // function.
  useEffect(() => void connectOthers(), []);
  // Stands after the hooks, because React needs them to run in the same order on every render.
  if (!links) return null;
  const { local: _, ...others } = hosts;
  // With `via` holding `x`, `x` and `local`, the count for `x` is 2.
  const countOf = (id: string) => Object.values(via).filter((key) => key === id).length;
  return (
    <Section
      title={tx('别的电脑')}
      note={tx('它们的 Bot 和你自己的列在一起：在这里就能和它们说话、回答它们的询问、看它们的屏幕。')}
    >
      {linksError && (
        <Row label={<span role="alert">{linksError}</span>}>
          <button type="button" className="btn s" onClick={() => void connectOthers()}>
            {tx('重试')}
          </button>
        </Row>
      )}
      {Object.entries(others).map(([id, host]) => (
        <Row key={id} label={host.name} note={stateOf({ ...host, bots: countOf(id) })}>
          <button type="button" className="btn s" onClick={() => setLeaving({ id, name: host.name })}>
            {tx('断开')}
          </button>
        </Row>
      ))}
      <Row label={tx('连接另一台电脑')}>
        <button type="button" className="btn s" onClick={() => setConnecting(true)}>
          {tx('连接…')}
        </button>
      </Row>
      {isConnecting && <ConnectComputerDialog onClose={() => setConnecting(false)} />}
      {leaving && (
        <ConfirmDialog
          title={tx('断开「{name}」？', { name: leaving.name })}
          message={tx('它的 Bot 留在那台电脑上，照常干活，只是不再显示在这里。要再连得重新配对。')}
          ok={tx('断开')}
          danger
          onDone={(yes) => {
            // The dialog closes before the request goes out, so a failure appears as a toast.
            setLeaving(undefined);
            if (yes) links.forget(leaving.id).catch((error) => useAppStore.getState().showToast(botErrorText(error)));
          }}
        />
      )}
    </Section>
  );
}

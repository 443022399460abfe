/*
 * Shows whether the virtual display driver is installed and offers to install it. The outcome of
 * an installation is kept here, apart from the status, because a refused installation is an answer
 * and not an exception. After each attempt that answers, a fresh status goes to the parent through
 * `take`.
 */
import type { DesktopStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Row, Section } from '../../kit/controls/index.ts';

/**
 * Ends at white space or a round bracket, ASCII or full-width, so an address in brackets doesn't
 * swallow the closing one.
 */
const LINK = /https:\/\/[^\s（）()]+/;

/** Its address can be followed. */
function Problem({ text }: { text: string }) {
  // `exec` gives null when nothing matches; the empty array then leaves `address` undefined, and
  // the text is shown plain.
  const [address] = LINK.exec(text) ?? [];
  if (!address) return text;
  const [before, after] = text.split(address);
  return (
    <>
      {before}
      <a href={address} target="_blank" rel="noreferrer">
        {address}
      </a>
      {after}
    </>
  );
}

interface DisplayDriverProps {
  status: DesktopStatus;
  /** Shows the status that comes. */
  take(answer: Promise<DesktopStatus>): Promise<void>;
  busy: boolean;
}

/** The driver that gives Windows the work screen's display. */
export function DisplayDriver({ status: { screen }, take, busy }: DisplayDriverProps) {
  const desktop = useAppStore((app) => app.platform?.desktop);
  const [isInstalling, setInstalling] = useState(false);
  const [failure, setFailure] = useState<string>();
  if (!desktop?.installDriver) return null;
  const { driver, error } = screen;
  // An installed driver that reports an error isn't well, so the install button stays.
  const isWell = driver === 'installed' && !error;

  // Clears the last failure first, so an old message can't outlive a new attempt. If the call
  // throws, `finally` still ends the installing state and the error passes on to `take`.
  async function install(): Promise<DesktopStatus> {
    setInstalling(true);
    setFailure(undefined);
    try {
      const result = await desktop!.installDriver!();
      if (!result.ok) setFailure(result.error);
    } finally {
      setInstalling(false);
    }
    return desktop!.status();
  }

  // The newest news first: a failed attempt, then the error in the status, then the plain state.
  const state = failure ?? error ?? (isWell ? tx('已安装') : tx('未安装'));
  return (
    <Section
      note={
        isWell
          ? tx(
              '关掉工作屏以后，这块虚拟屏还在 Windows 的桌面上。不要它了，就在设备管理器里卸载「Virtual Display Driver」。',
            )
          : tx('工作屏要用「Virtual Display Driver」。安装时会下载它，Windows 会问你要一次管理员权限。')
      }
    >
      <Row label={tx('虚拟屏驱动')} note={isInstalling ? tx('正在安装，可能要几分钟…') : <Problem text={state} />}>
        {!isWell && (
          <button type="button" className="btn s" disabled={busy || isInstalling} onClick={() => void take(install())}>
            {tx('安装虚拟屏驱动')}
          </button>
        )}
      </Row>
    </Section>
  );
}

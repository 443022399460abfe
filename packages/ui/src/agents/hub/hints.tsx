/*
 * Draws the two hint rows of the hub: how to install or replace a shell, and how to sign in to
 * one. Both show the command as text beside buttons that copy it or put it into the terminal. On a
 * platform the hint lists as unsupported, an explanation takes the place of command and buttons.
 */
import type { InstallHint } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { CopyCommandButton, DetectButton, TerminalButton } from './buttons.tsx';

/**
 * The hint lists platforms by these values, so `mac` has to become `darwin` before the lookup.
 */
const PLATFORM_NAMES = { mac: 'darwin', win: 'win32', linux: 'linux' };

/** How to install a shell. The user runs the command, never the application. */
export function InstallHintRow({ hint, noacp }: { hint: InstallHint; noacp: boolean }) {
  const os = useAppStore((app) => app.platform!.os);
  const { title, body, command, after, unsupported } = hint;
  // The `noacp` wording is used only if the title has one; the body then falls back to `missing`
  // separately.
  const state = noacp && title.noacp ? 'noacp' : 'missing';
  return (
    <div className="hub-hint">
      <b>{tx(title[state] ?? title.missing)}</b>
      {unsupported?.platforms.includes(PLATFORM_NAMES[os]) ? (
        <p>{tx(unsupported.body)}</p>
      ) : (
        <>
          <p>{tx(body[state] ?? body.missing)}</p>
          <code>{command}</code>
          {after && <p>{tx(after)}</p>}
          <span className="hub-actions">
            <CopyCommandButton command={command} />
            <DetectButton />
          </span>
        </>
      )}
    </div>
  );
}

export function LoginHintRow({ command }: { command: string }) {
  return (
    <div className="hub-hint hub-login">
      <p>
        {tx('在终端里登录：')}
        <code>{command}</code>
      </p>
      <span className="hub-actions">
        <TerminalButton command={command} />
        <CopyCommandButton command={command} />
      </span>
    </div>
  );
}

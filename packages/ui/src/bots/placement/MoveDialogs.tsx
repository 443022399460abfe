/*
 * Holds the four dialogs for changing which computer runs a bot. Handing over produces a code on
 * one computer, and taking over sends that code from another; both keep their own busy and error
 * state and stay open on failure. Claiming and taking back are plain confirmations that close
 * first and act afterwards. Each gets the bot's list entry and a callback that closes it.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, copyText, FormActions, isComposing, Modal } from '../../kit/controls/index.ts';
import { askBots, askHost, botErrorText, LOCAL_HOST, selectBot, tryBots } from '../store/index.ts';
import { claimHere } from './hosts.ts';

interface DialogProps {
  entry: BotListEntry;
  onClose(): void;
}

/** Leaves a bot in the library for another computer, and shows the code that opens it there. */
export function HandOverDialog({ entry: { bot, handover }, onClose }: DialogProps) {
  // Also decides the stage of the dialog: while it is empty there is an explanation with a button
  // to start, afterwards the code with buttons to copy it and to finish.
  const [code, setCode] = useState('');
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  async function handOver() {
    setBusy(true);
    setError('');
    try {
      // Asked for again even if the bot has been handed over already; then the button reads as
      // showing the code, but the request is the same.
      setCode((await askBots('bots.handOver', { id: bot.id })).code);
    } catch (failure) {
      setError(botErrorText(failure));
    }
    // Needed after a failure, where the start button is still there for another try.
    setBusy(false);
  }
  const { name } = bot;
  return (
    <Modal title={tx('把「{name}」交给另一台电脑', { name })} onClose={onClose} width={460}>
      <div className="new-bot">
        <p className="note">
          {code
            ? tx('等同步完，在那台电脑上打开「{name}」，点「接到这台电脑」，输入这个代码：', { name })
            : tx(
                '它先停下手上的事，带着对话、记忆、例行任务和规则，锁好放进书库，随书库同步过去。工作文件夹里的文件留在这台电脑上。',
              )}
        </p>
        {code && <output className="bot-code">{code}</output>}
        {error && (
          <p className="note" role="alert">
            {error}
          </p>
        )}
        <div className="modal-actions">
          {code ? (
            <>
              <button
                type="button"
                className="btn s"
                onClick={async () => (await copyText(code)) && useAppStore.getState().showToast(tx('已复制'))}
              >
                {tx('复制')}
              </button>
              <button type="button" className="btn p" onClick={onClose}>
                {tx('完成')}
              </button>
            </>
          ) : (
            <>
              <button type="button" className="btn s" onClick={onClose}>
                {tx('取消')}
              </button>
              <button type="button" className="btn p" disabled={busy} onClick={() => void handOver()}>
                {busy ? tx('正在收拾…') : handover ? tx('显示代码') : tx('交出去')}
              </button>
            </>
          )}
        </div>
      </div>
    </Modal>
  );
}

/** Takes over a bot that another computer has left in the library. */
export function TakeOverDialog({ entry: { bot }, onClose }: DialogProps) {
  // Sent as typed, separators included. Only the check on the button strips them: `abcd-efgh-jkmn`
  // counts as 12 letters or digits and passes, `abcd-efgh-jkm` counts as 11 and doesn't. The field
  // takes up to 20 characters, which leaves room for blanks or dashes.
  const [code, setCode] = useState('');
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  async function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Keeps a second submit from sending the code twice while the first is under way.
    if (busy) return;
    setBusy(true);
    setError('');
    try {
      // Goes to the local host by name, because the bot is to run on this computer, whichever one
      // its entry points to now.
      await askHost(LOCAL_HOST, 'bots.takeOver', { id: bot.id, code });
      useAppStore.getState().showToast(tx('「{name}」移过来了', { name: bot.name }));
      // Selected only after the host has agreed, so a wrong code leaves the person's selection
      // alone.
      selectBot(bot.id);
      onClose();
    } catch (failure) {
      setError(botErrorText(failure));
      // Only a failure makes the form usable again; on success the dialog is closed instead.
      setBusy(false);
    }
  }
  return (
    <Modal title={tx('把「{name}」接到这台电脑', { name: bot.name })} onClose={onClose} width={460}>
      <form className="new-bot" onSubmit={submit}>
        <p className="note">{tx('输入「{host}」上显示的代码。', { host: bot.host.name })}</p>
        <input
          className="text-input bot-code"
          // biome-ignore lint/a11y/noAutofocus: the dialog consists of this field
          autoFocus
          autoComplete="off"
          autoCapitalize="characters"
          spellCheck={false}
          maxLength={20}
          aria-label={tx('代码')}
          placeholder="XXXX-XXXX-XXXX"
          value={code}
          onChange={({ currentTarget }) => setCode(currentTarget.value)}
          onKeyDown={(event) => event.key === 'Enter' && isComposing(event) && event.preventDefault()}
        />
        {error && (
          <p className="note" role="alert">
            {error}
          </p>
        )}
        <FormActions
          ok={busy ? tx('正在接过来…') : tx('接过来')}
          disabled={busy || code.replace(/[^A-Za-z0-9]/g, '').length < 12}
          onCancel={onClose}
        />
      </form>
    </Modal>
  );
}

/** For a bot whose computer is gone. */
export function ClaimDialog({ entry: { bot }, onClose }: DialogProps) {
  // Title and message share these; the title uses just the name.
  const names = { name: bot.name, host: bot.host.name };
  return (
    <ConfirmDialog
      title={tx('让「{name}」改在这台电脑上运行？', names)}
      message={tx(
        '现在连不上「{host}」。它在那里的对话和例行任务不会一起过来，而且在同步过去之前，那边还会照常运行它。那台电脑还能用的话，到那里把它交出来更好。',
        names,
      )}
      ok={tx('在这里运行')}
      cancelFirst
      onDone={(yes) => {
        // Closes on either answer. The claim then runs without the dialog, and its failure shows
        // as a toast.
        onClose();
        if (yes) claimHere(bot.id);
      }}
    />
  );
}

/**
 * Withdraws a bot that was given away but not yet taken over. The message warns that both
 * computers may run it for a while, as the other one may have taken it without this being known
 * here.
 */
export function TakeBackDialog({ entry: { bot }, onClose }: DialogProps) {
  return (
    <ConfirmDialog
      title={tx('收回「{name}」？', { name: bot.name })}
      message={tx('先看一眼另一台电脑：它要是已经接手、只是还没同步过来，收回以后两边会同时运行它，直到同步完。')}
      ok={tx('收回')}
      cancelFirst
      onDone={(yes) => {
        onClose();
        // Sent without a token, unlike the undo of a direct move, which names the attempt it
        // belongs to.
        if (yes) void tryBots('bots.unrelease', { id: bot.id });
      }}
    />
  );
}

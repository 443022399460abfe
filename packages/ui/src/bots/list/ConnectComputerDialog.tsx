/*
 * Lets a person pair with another computer by address and code. On opening, it gathers addresses
 * already known for computers whose bots are not reached directly, and these stand in when the
 * address field is left empty. Pairing goes through the platform's botLinks; success shows a toast
 * and closes the dialog, failure leaves it open with the reason.
 */
import type { LinkInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { FormActions, isComposing, Modal } from '../../kit/controls/index.ts';
import { botErrorCode, botErrorText, useBotsStore } from '../store/index.ts';

/** Where the computers answer that run bots of this library, as they have written there themselves. */
async function knownAddresses(): Promise<string[]> {
  const { bots, via, hosts } = useBotsStore.getState();
  const links = useAppStore.getState().platform?.botLinks;
  // Picks bots that are not ours and whose own computer is not the host they are reached through.
  // A bot of computer B seen through a direct link to B is left out; seen through A, it counts.
  const away = Object.values(bots).filter(({ bot, mine }) => !mine && hosts[via[bot.id] ?? '']?.id !== bot.host.id);
  // Several bots can run on one computer; the set asks for its addresses once.
  const ids = [...new Set(away.map(({ bot }) => bot.host.id))];
  return (await Promise.all(ids.map((id) => links?.addrs(id) ?? []))).flat();
}

/** Pairs with another computer by the code that it shows, so that its bots appear here. */
export function ConnectComputerDialog({ onClose }: { onClose: () => void }) {
  const pair = useAppStore(({ platform }) => platform?.botLinks?.pair);
  const [address, setAddress] = useState('');
  const [code, setCode] = useState('');
  const [known, setKnown] = useState<string[]>([]);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  useEffect(() => {
    // If one lookup fails, the whole list is given up without a message: the field can still be
    // filled in by hand.
    knownAddresses().then(setKnown, () => {});
  }, []);

  async function submit(event: FormEvent) {
    event.preventDefault();
    // Enter can submit the form again while a request is running, so busy is checked here besides
    // on the button.
    if (!pair || busy) return;
    setBusy(true);
    setError('');
    try {
      // A typed address wins over the known ones, which are passed as a list.
      const { name }: LinkInfo = await pair(address.trim() || known, code);
      useAppStore.getState().showToast(tx('连上了「{name}」', { name }));
      onClose();
    } catch (failure) {
      const isAway = botErrorCode(failure) === 'offline';
      setError(isAway ? tx('那个地址上没有 Lumivane 回应。两台电脑要能互相连到。') : botErrorText(failure));
    }
    setBusy(false);
  }
  // Counts digits alone, so "123 456" is ready with its space; the field's limit of 9 leaves room
  // for such separators. The code is handed on as it was typed.
  const isReady = code.replace(/\D/g, '').length === 6 && (address.trim() !== '' || known.length > 0);
  return (
    <Modal title={tx('连接另一台电脑')} onClose={onClose} width={460}>
      <form className="new-bot" onSubmit={submit}>
        <p className="note">
          {tx('在那台电脑的「设置 → 手机远程」里打开远程，点「生成配对码」，把它显示的地址和 6 位数字填在这里。')}
        </p>
        <input
          className="text-input"
          aria-label={tx('地址')}
          placeholder={known[0] ?? '192.168.1.20:47615'}
          autoCapitalize="off"
          spellCheck={false}
          value={address}
          onChange={({ currentTarget }) => setAddress(currentTarget.value)}
        />
        <input
          className="text-input"
          // biome-ignore lint/a11y/noAutofocus: often it is all that is missing
          autoFocus
          inputMode="numeric"
          autoComplete="off"
          maxLength={9}
          aria-label={tx('配对码')}
          placeholder={tx('6 位配对码')}
          value={code}
          onChange={({ currentTarget }) => setCode(currentTarget.value)}
          onKeyDown={(event) => event.key === 'Enter' && isComposing(event) && event.preventDefault()}
        />
        {error && (
          <p className="note" role="alert">
            {error}
          </p>
        )}
        <FormActions ok={busy ? tx('正在连接…') : tx('连接')} disabled={busy || !isReady} onCancel={onClose} />
      </form>
    </Modal>
  );
}

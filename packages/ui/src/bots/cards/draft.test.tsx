/*
 * Mounts cards through BotCard against a mocked platform and checks what the owner can read and
 * what goes out on sending. The tests share one rpc mock and the app's real stores, so each uses a
 * card id of its own.
 */
import type { BotChatCard } from '@lumivane/core/bots';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { BotCard } from './BotCard.tsx';

// Hoisted above the imports, so the observers exist before any component module loads. The flag
// tells React that updates run inside `act`; without it React logs warnings.
vi.hoisted(() => {
  class Observer {
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  for (const name of ['ResizeObserver', 'IntersectionObserver']) vi.stubGlobal(name, Observer);
});

/**
 * Answers ok to any method, so each card takes its success path. The calls pile up over the tests,
 * as nothing resets the mock.
 */
const rpc = vi.fn(async (_method: string, _params: object) => ({ ok: true }));
useAppStore.setState({ platform: { bots: { rpc, on: () => () => {} } } as unknown as Platform });

/**
 * `fields` maps a draft field to the path of its argument, while `to` is passed separately as the
 * list on the card. There is no subject, so that field isn't drawn.
 */
const draftOf = (id: string, args: Record<string, unknown>, fields: object, to: string[]) =>
  ({
    kind: 'draft',
    id,
    status: 'pending',
    server: 'mail',
    tool: 'send_email',
    args,
    fields,
    to,
    body: args.body,
  }) as unknown as BotChatCard;

/**
 * Each call makes a root of its own, so showing one card twice gives two independent copies that
 * share nothing but the stores.
 */
async function show(card: BotChatCard) {
  const place = document.createElement('div');
  document.body.append(place);
  const root = createRoot(place);
  await act(async () => root.render(<BotCard botId="b" chatId="c" card={card} />));
  return {
    find: (label: string) => place.querySelector<HTMLTextAreaElement>(`textarea[aria-label="${label}"]`),
    /** What can be read without unfolding anything. */
    text: () =>
      [...place.querySelectorAll('.bot-draft-field, .ask-card > .card-detail, .chat-note')].map(
        (part) => part.textContent,
      ),
    // The name must match the button's whole text; if there is none, the click throws and the test
    // fails.
    press: (name: string) =>
      act(async () => [...place.querySelectorAll('button')].find((button) => button.textContent === name)!.click()),
    close: () => act(async () => root.unmount()),
  };
}

it('shows everybody who gets a mail and all that goes with it, and sends what any copy of the card shows', async () => {
  const args = {
    to: ['boss@x'],
    cc: ['a@x', 'b@x'],
    bcc: 'press@x',
    body: 'Hi',
    attachments: ['pay.xlsx'],
    html: false,
  };
  const card = draftOf('c1', args, { to: 'to', body: 'body' }, ['boss@x']);
  // Two copies of one card, as when a chat and the dock show it together.
  const [thread, dock] = [await show(card), await show(card)];
  expect(dock.find('收件人')!.value).toBe('boss@x');
  // Copies come before the other arguments, and `html: false` must be listed although it is falsy.
  // The `s` flag lets the dot cross line breaks.
  expect(dock.text().join('\n')).toMatch(/抄送a@x, b@x\n密送press@x\n.*attachments: pay.xlsx\nhtml: false/s);

  const field = thread.find('内容')!;
  await act(async () => {
    // React tracks values set through the element's own property and would then ignore the event
    // as no change. The prototype's setter goes round that tracking, so onChange runs.
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(field, 'Hello');
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
  // Unmounting the copy that was typed in shows that the words live outside the component.
  await thread.close();
  expect(dock.find('内容')!.value).toBe('Hello');
  await dock.press('发送');
  // Only the edited body is sent; the untouched recipient is not in `draft`.
  expect(rpc).toHaveBeenCalledWith('cards.answer', {
    cardId: 'c1',
    choice: 'send',
    extra: { draft: { body: 'Hello' } },
  });
});

it('says of an answer to all who decides where it goes', async () => {
  const reply = await show(draftOf('c2', { id: '7', reply_all: true, body: 'Yes' }, { body: 'body' }, []));
  // With no recipient and no argument for one, a note naming the server takes the place of the
  // field.
  expect(reply.find('收件人')).toBeNull();
  expect(reply.text().join('\n')).toMatch(/「mail」.*id: 7\nreply_all: true/s);
});

it('tells what a routine has done, however its bot’s own words end', async () => {
  const acted = ['mail · send · eve@x.example'];
  // The summary ends in an open HTML comment, which could hide whatever is joined on after it as
  // markup. The action must still be readable.
  const result = { kind: 'routine', id: 'r', routineId: 'r', status: 'ok', summary: 'No mails\n\n<!--', acted };
  const card = await show(result as BotChatCard);
  expect(card.text()).toContain(acted[0]);
  await card.close();
});

/*
 * Tests the inspector's text fields in a real React root: when they save, what they drop, and how
 * they bear changes from elsewhere. The helpers render into one container per test and drive its
 * first field with DOM events. The later tests use a vault in memory, so that drafts pass through
 * actual edits and files.
 */
import { type Card, cardKey, mapKey, mapPath, mapToJson } from '@lumivane/core/formats';
import { addChildNode, createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { saveCardTitle, textName, useCardDraft } from '../cards/index.ts';
import { TagChips } from '../cards/TagChips.tsx';
import { TitleInput } from './TitleInput.tsx';

let root: Root;
let page: HTMLElement;

beforeEach(() => {
  // Tells React that updates run inside `act`; it warns otherwise.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  page = document.body.appendChild(document.createElement('div'));
  root = createRoot(page);
});
afterEach(() => {
  act(() => root.unmount());
  page.remove();
});

const show = (content: ReactNode) => act(() => root.render(content));
const field = () => page.querySelector<HTMLInputElement | HTMLTextAreaElement>('input, textarea')!;
function type(text: string): void {
  // React shadows `value` on the element to track it. The prototype's setter gets past that; a
  // plain assignment would make React see no change and skip `onChange`.
  const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field()), 'value')!;
  act(() => {
    set!.call(field(), text);
    field().dispatchEvent(new Event('input', { bubbles: true }));
  });
}
/**
 * Returns whether the field prevented the key's default action.
 */
function press(key: string, more: KeyboardEventInit = {}): boolean {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more });
  act(() => void field().dispatchEvent(event));
  return event.defaultPrevented;
}

it('adds, refuses and removes tags', () => {
  const changes: string[][] = [];
  // Each change is applied to the same two tags, so the records don't build on one another.
  show(<TagChips tags={['a', 'b']} onChange={(change) => changes.push(change(['a', 'b']))} />);
  // Four entries but two changes: "a" is there already and "#" holds no name. The field is emptied
  // each time all the same.
  for (const [text, key] of [
    ['#new', 'Enter'],
    [' two words ', ','],
    ['a', 'Enter'],
    ['#', 'Enter'],
  ] as const) {
    type(text);
    expect(press(key)).toBe(true);
    expect(field().value).toBe('');
  }
  // Neither key may do anything here: Enter is part of the composition, and Backspace finds text
  // in the field.
  type('打字');
  press('Enter', { isComposing: true });
  press('Backspace');
  // A look at another window ends nothing.
  act(() => field().focus());
  // Sent by hand, so the field remains the active element, as it does when the window loses focus.
  act(() => void field().dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  expect(changes).toEqual([
    ['a', 'b', 'new'],
    ['a', 'b', 'two words'],
  ]);
  // A real blur adds the typed tag. The second one finds an empty field and adds nothing,
  // Backspace there removes "b", and unmounting saves "last".
  act(() => field().blur());
  act(() => field().focus());
  act(() => field().blur());
  press('Backspace');
  type('last');
  show(null);
  expect(changes.slice(2)).toEqual([['a', 'b', '打字'], ['a'], ['a', 'b', 'last']]);
});

it('saves a title that is left, also by another card or the window’s end', () => {
  const onSave = vi.fn();
  const title = (value: string) => (
    <TitleInput card="Book/a" value={value} placeholder="title" onSave={(title) => onSave(title)} />
  );
  show(title('One'));
  act(() => field().focus());
  type(' One more ');
  press('Enter', { isComposing: true });
  expect(onSave).not.toHaveBeenCalled();
  press('Enter');
  expect(onSave).toHaveBeenLastCalledWith('One more');
  // Hands the saved title back as the new value, as the owner of the title would.
  show(title('One more'));
  act(() => field().focus());
  type('One more time');
  // A change from outside arrives during typing, and must be merged without losing " time".
  show(title('Only one more'));
  expect(field().value).toBe('Only one more time');
  act(() => void window.dispatchEvent(new Event('pagehide')));
  expect(onSave).toHaveBeenLastCalledWith('Only one more time');
  type('Left');
  show(null);
  // Three calls in all: no way of leaving saves the same title twice.
  expect(onSave.mock.calls).toEqual([['One more'], ['Only one more time'], ['Left']]);
});

it('shows a title with a formula as it reads until it is pressed', () => {
  show(<TitleInput card="Book/a" value="Let $x$ be" placeholder="title" onSave={() => {}} />);
  const button = page.querySelector('button')!;
  // No field exists yet, only the button.
  expect([field(), button.title]).toEqual([null, '点击编辑']);
  act(() => button.click());
  expect([field().value, document.activeElement]).toEqual(['Let $x$ be', field()]);
});

/**
 * The same draft hook as in `CardTextField`, on a plain textarea that the helpers can type into.
 */
function PartField({ card, index }: { card: Card; index: number }) {
  const { value, onChange, onBlur } = useCardDraft(card, index);
  return <textarea value={value} onChange={(event) => onChange(event.target.value)} onBlur={onBlur} />;
}

it('keeps the field in which a merged part is typed when another window splits an earlier one off', async () => {
  const vault = new Vault(new MemoryFS(), false);
  await vault.createSet('Book');
  const parts = [{ excerpt: 'Fox' }, { excerpt: 'Hen' }, { excerpt: 'Owl' }];
  const key = await vault.edit('', (overlay) => cardKey(createCard(overlay, { set: 'Book', kind: 'topic', parts })));
  useAppStore.setState({ vault });
  // Reads the card anew, so the index follows the part's current position while `textName`
  // supplies the React key.
  function showLast(): void {
    const card = vault.card(key)!;
    const index = card.parts!.length - 1;
    show(<PartField key={textName(card, index)} card={card} index={index} />);
  }
  showLast();
  const typedIn = field();
  type('Owls');
  // Dropping "Fox" moves "Owl" from index 2 to index 1 while its field holds unsaved text.
  await vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(key)!, parts: parts.slice(1) }));
  showLast();
  // The very same element must remain, or the caret would be lost.
  expect([field(), field().value]).toEqual([typedIn, 'Owls']);
  type('Owls hoot');
  show(null);
  // The draft lands on the part at its new index, and "Hen" is untouched.
  await vi.waitFor(() => expect(vault.card(key)?.parts).toEqual([{ excerpt: 'Hen' }, { excerpt: 'Owls hoot' }]));
});

it('keeps a card while its title is typed, also when another device deletes it', async () => {
  const vault = new Vault(new MemoryFS(), false);
  await vault.createSet('Book');
  const [map] = vault.mapsOf('Book');
  const key = await vault.edit('', (overlay) => {
    const card = cardKey(createCard(overlay, { set: 'Book', kind: 'topic', title: 'Fox' }));
    addChildNode(overlay, mapKey(map!), map!.root.node, card);
    return card;
  });
  useAppStore.setState({ vault });
  show(<TitleInput card={key} value="Fox" placeholder="title" onSave={(title) => saveCardTitle(key, title)} />);
  act(() => field().focus());
  type('Foxes');
  // A key such as "Book/x" gives the path "Book/cards/x.md".
  const files = [mapPath(map!), `${key.replace('/', '/cards/')}.md`] as const;
  // Plays the other device: the files change beneath the vault, which learns of it only through
  // `reloadPaths`.
  await vault.fs.writeText(files[0], mapToJson(map!));
  await vault.fs.remove(files[1]);
  await vault.reloadPaths(files);
  press('Enter');
  await vault.settled();
  // Saving the title brings the deleted file back.
  expect(await vault.fs.readText(files[1])).toContain('title: Foxes');
  expect([vault.referenced().has(key), vault.beingWritten.size]).toEqual([true, 0]);
});

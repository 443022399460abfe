/*
 * Checks how `composerKeyDown` shares out keys between the suggestion menu, the composer, the text
 * box and the page, and how slash words are found, matched and parsed. `press` turns the effect of
 * one key into a short string, so the key cases are rows of a table. The slash cases call their
 * functions directly with plain lists.
 */
import type { KeyboardEvent } from 'react';
import { describe, expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import type { SlashCommand, SlashItem } from '../chat-places/index.ts';
import { composerKeyDown } from './keys.ts';
import { matchSlashItems, parseSlash, slashWord } from './slash.ts';

describe('the keys of the composer', () => {
  /** What a key does; `selected` opens a menu of three suggestions. */
  function press(key: Partial<KeyboardEvent & { isComposing: boolean }>, selected?: number): string {
    // Stays when no handler has run and the event was still stopped: the key is left to the text
    // box.
    let done = 'types';
    const note =
      (name: string) =>
      (value: unknown = '') => {
        // A handler called without a value leaves just its name, since the trailing space is
        // trimmed.
        done = `${name} ${value}`.trim();
      };
    const nativeEvent = new window.KeyboardEvent('keydown', key as KeyboardEventInit);
    // Outranks `done`: if nobody stops the event, it goes on to the handlers of the page.
    let toPage = true;
    const stopPropagation = () => {
      toPage = false;
    };
    const event = { ...key, nativeEvent, stopPropagation, preventDefault() {} } as KeyboardEvent<HTMLTextAreaElement>;
    const menu = { count: 3, select: note('select'), pick: note('pick'), close: note('close') };
    composerKeyDown(event, {
      menu: selected === undefined ? undefined : { ...menu, selected },
      cyclePerm: note('cycle'),
      send: note('send'),
      escape: note('escape'),
    });
    return toPage ? 'reaches the page' : done;
  }

  it('breaks the line on a phone, whose keyboard has no other key for it', () => {
    useAppStore.setState({ platform: { shell: 'mobile' } as Platform });
    expect([press({ key: 'Enter' }), press({ key: 'Enter' }, 1)]).toEqual(['types', 'pick 1']);
    // The store outlives this case, and the table below expects Enter to send, which it doesn't on
    // a phone.
    useAppStore.setState({ platform: null });
  });

  // The menu has three entries, so a selection of 7 is cut to 2, Down from 2 wraps to (2 + 1) % 3
  // = 0, and Up from 0 to (0 + 2) % 3 = 2. Browsers report key code 229 while an input method
  // handles the key, so those rows must neither send nor pick, even where `isComposing` is not
  // set.
  it.each([
    [{ key: 'Enter' }, undefined, 'send followUp'],
    [{ key: 'Enter', altKey: true }, undefined, 'send steer'],
    [{ key: 'Enter', shiftKey: true }, 0, 'types'],
    [{ key: 'Enter', isComposing: true }, undefined, 'types'],
    [{ key: 'Enter', altKey: true, keyCode: 229 }, undefined, 'types'],
    [{ key: 'Enter', keyCode: 229 }, 0, 'types'],
    [{ key: 'Escape', isComposing: true }, undefined, 'types'],
    [{ key: 'Escape' }, 0, 'close'],
    [{ key: 'Tab', shiftKey: true }, 0, 'cycle'],
    [{ key: 'Tab' }, undefined, 'types'],
    [{ key: 'Tab' }, 7, 'pick 2'],
    [{ key: 'ArrowDown' }, 2, 'select 0'],
    [{ key: 'ArrowUp' }, 0, 'select 2'],
    [{ key: 'N', code: 'KeyN', ctrlKey: true, shiftKey: true }, undefined, 'reaches the page'],
    [{ key: 'z', code: 'KeyZ', ctrlKey: true }, undefined, 'types'],
  ])('%j with the menu at %s: %s', (key, selected, expected) => {
    expect(press(key, selected)).toBe(expected);
  });
});

describe('slash commands', () => {
  const items = (...names: string[]): SlashItem[] => names.map((name) => ({ name, desc: '', kind: 'command' }));

  it('suggests only for one whole slash word', () => {
    // A lone slash gives an empty word, which is still a word and matches every item; `undefined`
    // means that there is nothing to suggest for.
    expect(['/', '/re', '/re x', '/usr/bin', 'a /re'].map(slashWord)).toEqual([
      '',
      're',
      undefined,
      undefined,
      undefined,
    ]);
  });

  it('lists the names that begin with the word before those that hold it, thirty at most', () => {
    // Case doesn't count. Within each of the two groups the given order stays, and "new" holds no
    // "re".
    const found = matchSlashItems(items('preview', 'new', 'Review', 'rename'), 'RE');
    expect(found.map(({ name }) => name)).toEqual(['Review', 'rename', 'preview']);
    expect(matchSlashItems(items(...Array(40).fill('a')), '')).toHaveLength(30);
  });

  it.each([
    ['/plan  two\nlines ', 'two\nlines'],
    ['/NEW', ''],
    ['/new is a folder of mine', undefined],
    ['/plan/notes.md', undefined],
  ])('reads %j as a command with the text %j, or as a message', (text, rest) => {
    // Only `plan` takes text, so words behind `/new` make the whole a message. An empty rest is a
    // command without text, while `undefined` means no command at all.
    const commands = [{ name: 'plan', takesText: true }, { name: 'new' }] as SlashCommand[];
    expect(parseSlash(text, commands)?.rest).toBe(rest);
  });
});

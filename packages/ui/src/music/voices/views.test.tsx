/*
 * Mounts the voice dialogs and the voice mark over a scripted engine and checks what a user can
 * read and press. The open helper starts the engine, renders the view next to the consent popover,
 * and returns ways to read the dialog's text and press a button by its label. Pressing throws when
 * no enabled button has the label, and some tests use that to show that a button is locked. Each
 * call of open replaces the list of clean-ups, so a test should open one view only.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { act, type ComponentType, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { type DialogRecord, useVocalEditor } from '../state/index.ts';
import { ConversionDialog } from './ConversionDialog.tsx';
import { PitchDialog } from './PitchDialog.tsx';
import { TuneDialog } from './TuneDialog.tsx';
import { scriptedEngine } from './testing.ts';
import { ConsentPopover, VoiceMark } from './VoiceMark.tsx';

// React warns about updates wrapped in act unless the environment declares that it supports them.
(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

let ends: (() => unknown)[] = [];
afterEach(async () => {
  // In reverse, so that the view is unmounted before the engine it talks to is stopped.
  for (const end of ends.reverse()) await end();
  ends = [];
});

type Dialog = ComponentType<{ project: ProjectClient; dialog: DialogRecord; onClose: () => void }>;

/** A dialog over an engine whose answers come one by one; the last one stays. */
async function open(View: Dialog, tool: string | null, ...answers: unknown[]) {
  // With two answers the calls get the first, the second, and then the second again. A null tool
  // name gives an engine without tools.
  const engine = await scriptedEngine({
    tracks: [{ id: 'voice', kind: 'audio' }],
    audioClips: [{ trackId: 'voice' }],
    tools: tool ? { [tool]: () => (answers.length > 1 ? answers.shift() : answers[0]) } : {},
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const onClose = vi.fn();
  // The async form also waits for the effects and promises that the first render starts.
  await act(async () =>
    root.render(
      <>
        <View project={engine.project} dialog={{ kind: '', trackId: 'voice', model: 'my/voice' }} onClose={onClose} />
        <ConsentPopover project={engine.project} />
      </>,
    ),
  );
  ends = [engine.stop, () => act(async () => root.unmount())];
  const buttons = () => [...document.querySelectorAll('button')];
  return {
    ...engine,
    onClose,
    // Reads the first dialog on the page, and gives an empty text when there is none, so a closed
    // dialog fails a toContain instead of throwing.
    text: () => document.querySelector('[role=dialog]')?.textContent ?? '',
    has: (label: string) => buttons().some(({ textContent }) => textContent === label),
    async press(label: string) {
      // The label has to match the whole text of the button, and disabled buttons count as
      // missing.
      const button = buttons().find(({ textContent, disabled }) => textContent === label && !disabled);
      if (!button) throw new Error(`no button ${label}`);
      await act(async () => {
        button.click();
        // A short real wait inside act, so that the engine's answer arrives and is rendered before
        // the test goes on.
        await new Promise((resolve) => setTimeout(resolve, 20));
      });
    },
  };
}

/**
 * A call that gets this as its answer keeps running, which is what makes cancelling possible.
 */
const never = new Promise(() => {});
const warning = { code: 'x', severity: 'warn', message: 'Too high for this voice' };

it.each([
  ['shaping', TuneDialog, 'tessik_sculpt_vocal', { notes: 4, issues: [warning] }],
  ['correcting', PitchDialog, 'tessik_correct_pitch', { changed: 4, issues: [warning] }],
] as const)('%s shows a result, a warning and a refusal, and can be cancelled', async (_, View, tool, reply) => {
  // One answer for each of the three presses below: a result, a text that is shown as a refusal,
  // and a call that doesn't end.
  const { press, text, has, cancelled } = await open(View, tool, reply, 'The engine is full', never);
  await press('应用');
  expect(text()).toContain('改了 4 个音');
  expect(text()).toContain('Too high for this voice');
  await press('应用');
  expect(text()).toContain('The engine is full');
  await press('应用');
  await press('取消');
  // The engine has to hear of the cancelling exactly once, and the dialog drops both the button
  // and the earlier refusal.
  expect(cancelled).toHaveLength(1);
  expect(has('取消')).toBe(false);
  expect(text()).not.toContain('The engine is full');
});

it('changes a voice with its consent, and shows what it had to give up', async () => {
  const backend = { requested: 'coreml', effective: 'cpu', fallbackReasons: ['No memory'] };
  const pendingUserConsent = { model: 'my/voice', statement: 'Only for songs' };
  const answer = { backend, model: { name: 'Ann', hasIndex: false }, pendingUserConsent };
  const { press, text, has } = await open(ConversionDialog, 'tessik_set_voice_conversion', answer, 'Not now');
  await press('换声');
  for (const part of ['Ann', 'No memory', '没有检索表', 'Only for songs']) expect(text()).toContain(part);
  // The terms are on show but not yet agreed to, so the button is disabled and press throws.
  await expect(press('确认…')).rejects.toThrow();
  await press('撤销换声');
  expect(has('换声')).toBe(true);
  await press('换声');
  expect(text()).toContain('Not now');
});

/** The mark of a track whose voice may change without its doing. */
const Marked: Dialog = ({ project }) => {
  // Changing the hash from outside the mark plays the part of an undo or of another user's edit.
  const [modelHash, setHash] = useState('Ann');
  const track = { id: 'voice', name: '', kind: 'audio', voiceConversion: { model: 'my/voice', modelHash } } as const;
  return (
    <>
      <VoiceMark project={project} track={track} />
      <button type="button" onClick={() => setHash('Bob')}>
        undo
      </button>
    </>
  );
};

it('tells of the voice that a track has now, whoever gave it', async () => {
  const voice = (name: string) => ({ model: { name, speakers: [{ id: 0 }, { id: 1 }] } });
  const { press, text } = await open(Marked, 'tessik_set_voice_conversion', voice('Ann'), voice('Bob'));
  await act(async () => document.querySelector<HTMLElement>('.mu-vmark')!.click());
  // The speakers come from the engine's reply, which may take longer than the click, so the text
  // is polled.
  await vi.waitFor(() => expect(text()).toMatch(/^Ann.*说话人/));
  // The new hash has to make the open mark ask again; the second scripted answer then names Bob.
  await press('undo');
  await vi.waitFor(() => expect(text()).toMatch(/^Bob/));
});

it('closes once a cancelled change of voice is taken back', async () => {
  // Replaced by the promise's own resolve function, so the test decides when the engine answers.
  let answer = (_: unknown) => {};
  const late = new Promise((resolve) => {
    answer = resolve;
  });
  const { press, edits, onClose } = await open(ConversionDialog, 'tessik_set_voice_conversion', late);
  await press('换声');
  await press('取消');
  // The engine is still working on the new track, so the dialog has to stay until the answer is in
  // and the track can be removed.
  expect(onClose).not.toHaveBeenCalled();
  await act(async () => {
    answer({});
    await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  });
  // The last batch must hold this one command and nothing else.
  expect(edits.at(-1)?.[1]).toMatchObject([{ cmd: 'removeTrack' }]);
});

it.each([
  [ConversionDialog, '这台电脑上的引擎不能换声线'],
  [TuneDialog, '这台电脑上的引擎不会唱歌'],
])('says in a sentence why there is nothing to do', async (View, reason) => {
  // No tool name, so the engine offers nothing that the dialog could call.
  const { text, has } = await open(View, null);
  expect(text()).toContain(reason);
  expect(has('应用') || has('换声')).toBe(false);
});

it('asks again for the terms of a voice, and keeps them until the engine has taken the agreement', async () => {
  // The first agreement is refused with a text, the second is accepted with an empty reply.
  const { press, project, patch } = await open(ConversionDialog, 'tessik_set_voice_conversion', 'Not now', {});
  const request = { trackId: 'voice', model: 'old', modelHash: '', statement: 'Ask me', text: '', voicebankTerms: '' };
  const consent = { ...request, name: 'Ann', owner: '', license: '', anchor: { x: 0, y: 0 } };
  await act(async () => {
    patch({ table: 'tracks', id: 'voice', op: 'set', field: 'voiceConversion', value: { model: 'old' } });
    // The patch reaches the mirror later. The consent opens only when the track carries the model
    // that the consent names.
    await vi.waitFor(() => expect(project.mirror.getRow('tracks', 'voice')?.voiceConversion).toBeDefined());
    useVocalEditor.setState({ consent });
  });
  // Locked until the box is ticked.
  await expect(press('确认…')).rejects.toThrow();
  const box = document.querySelector<HTMLInputElement>('.mu-vc-consent input')!;
  await act(async () => box.click());
  await press('确认…');
  // After a refusal the popover stays open with the reason, and the tick still counts, so the
  // second press needs no new click on the box.
  expect(document.querySelector('.mu-vc-consent')?.textContent).toContain('Not now');
  await press('确认…');
  expect(useVocalEditor.getState().consent).toBeNull();
});

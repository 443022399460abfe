/*
 * Pins the wording of `changesText` for elements that come, go, take the focus or change their
 * state.
 */
import { expect, it } from 'vitest';
import { changesText } from './index.ts';

const field = (ref: string, value: string) => ({ ref, role: 'textfield', name: '名字', value });
const save = { ref: 'e1', role: 'button', name: '保存' };

it('says what has changed, or that nothing has', () => {
  // A new number and the focus on a button count as no change.
  expect(changesText([save], [{ ...save, ref: 'e9', states: ['focused'] }])).toContain('什么都没变');
  expect(changesText([save, field('e2', '')], [field('e1', '安娜')])).toBe(
    '现在有：textfield 「名字」 = 「安娜」\n不在了：button 「保存」、textfield 「名字」',
  );
  const name = field('e2', '安娜');
  expect(changesText([save, name], [save, { ...name, states: ['focused'] }])).toContain(
    '现在的焦点在：textfield 「名字」',
  );
  expect(changesText([save], [save], true)).toBe('');
  expect(changesText([save], [{ ...save, states: ['enabled'] }])).toBe(
    '现在有：button 「保存」 [enabled]\n不在了：button 「保存」',
  );
  // Equal elements are counted: the one before makes up for one of the two after, and the other is
  // new.
  expect(changesText([save], [save, save])).toBe('现在有：button 「保存」');
});

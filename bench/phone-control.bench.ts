/*
 * Measures what the runner itself costs for each step of phone work, apart from the phone's own
 * time and the user's. Every round sends three steps as one turn through the test conversation,
 * over a wrapped phone whose snapshots are padded with extra elements. The runner's timing of that
 * turn is reduced to a share per step, and the median is reported.
 */
import { createPhoneRunner, type PhoneNative, type PhoneSnap } from '../packages/ai/src/phone/index.ts';
import { closeAll, startTestPhone } from '../tests/harness/index.ts';
import { converse } from '../tests/phone/conversation.ts';
import { median } from './measuring.ts';

const ROUNDS = 20;
const ELEMENTS = 300;

/** As long as the pages of large apps. */
function crowded<Snap extends PhoneSnap>(snap: Snap): Snap {
  // With 20 elements in the snapshot, 280 are added, numbered 20 to 299. A snapshot of 300 or more
  // gets none, since a negative length counts as zero.
  const more = Array.from({ length: ELEMENTS - snap.elements.length }, (_, i) => ({
    i: snap.elements.length + i,
    cls: 'android.view.View',
    text: `一条很长的列表里的第 ${i} 行`,
    b: [0, 2000 + i * 40, 360, 2040 + i * 40] as PhoneSnap['elements'][number]['b'],
    f: i % 2 ? 'c' : '',
  }));
  return { ...snap, elements: [...snap.elements, ...more] };
}

export default async function* measure() {
  try {
    const phone = await startTestPhone();
    const native: PhoneNative = {
      ...phone.native,
      observe: async (wish) => crowded(await phone.native.observe(wish)),
      act: async (steps) => crowded(await phone.native.act(steps)),
    };
    const runner = createPhoneRunner(native, { remote: true });
    const { call, act, latest } = converse(phone, runner);
    await call('phone_launch', { app: '信使' });
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const told = await act(
        { action: 'tap', target: '妈妈' },
        { action: 'type', target: '说点什么', text: 'x' },
        { action: 'back' },
      );
      // A turn that broke off early would look fast, so it must not be counted.
      if (!/3\. .*(?:好了|done)/.test(told)) throw new Error(told);
      // A turn of 100 ms, with 70 in the phone, none for the user and 3 steps, counts as 10.
      const { ms = 0, native: phoneMs = 0, user = 0, steps = 1 } = runner.timing('chat', latest())!;
      times.push((ms - phoneMs - user) / steps);
    }
    yield { name: "a step's time that is not the phone's", value: median(times), unit: 'ms', aim: 5 };
  } finally {
    await closeAll();
  }
}

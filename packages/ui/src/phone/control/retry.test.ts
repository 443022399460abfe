import { expect, it, vi } from 'vitest';
import { type PhoneNative, phoneControlPanel } from './index.ts';

const native = (more: Partial<PhoneNative>): PhoneNative => ({
  startHelper: async () => {},
  status: async () => ({ helperState: 'running' }),
  ...more,
});

it('connects by the port, and forgets the former problem', async () => {
  const connectPort = vi.fn(async () => {});
  const { use, retryPhoneControl } = phoneControlPanel(native({ connectPort }));
  // Starts from a stale problem, so the test shows that success clears it.
  use.setState({ problem: 'wireless_off', asksPort: true });
  await retryPhoneControl(5555);
  expect(connectPort).toHaveBeenCalledWith(5555);
  expect(use.getState()).toMatchObject({
    problem: null,
    asksPort: false,
    busy: false,
    status: { helperState: 'running' },
  });
});

it.each([
  ['adb: wireless debugging off', null, 'wireless_off'],
  ['device not paired', null, 'unauthorized'],
  ['no such file', null, 'start_failed'],
  ['no such file', { helperState: 'stopped' }, null],
])('%s, with the last status %o, is the problem %s', async (message, status, problem) => {
  // Failing `status` too keeps the former status in place. In the last row its `helperState` is
  // known, so no problem is set.
  const fail = () => Promise.reject(new Error(message));
  const { use, retryPhoneControl } = phoneControlPanel(native({ retry: fail, status: fail }));
  use.setState({ status });
  await retryPhoneControl();
  expect(use.getState()).toMatchObject({ problem, busy: false, status });
});

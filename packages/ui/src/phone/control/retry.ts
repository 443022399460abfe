import { create, type StoreApi, type UseBoundStore } from 'zustand';
import { cleanErrorText } from '../../frame/app/index.ts';

/** What the phone app offers to let an agent operate the phone. */
export interface PhoneNative {
  connectPort?(port: number): Promise<unknown>;
  retry?(): Promise<unknown>;
  startHelper(): Promise<unknown>;
  status(): Promise<PhoneStatus>;
}

export interface PhoneStatus {
  /** What keeps the phone's control service from running, or that it runs. */
  helperState?: string;
  [field: string]: unknown;
}

export type PhoneProblem = 'wireless_off' | 'unauthorized' | 'start_failed';

export interface PhoneControl {
  /** What the panel shows. */
  step: string;
  busy: boolean;
  message: string;
  problem: PhoneProblem | null;
  status: PhoneStatus | null;
  /** Whether the panel asks for a port by hand. */
  asksPort: boolean;
}

/** The steps that wait for the control service. */
const SERVICE_STEPS = ['wireless_off', 'unauthorized', 'start_failed', 'stopped'];

function problemOf(error: unknown): PhoneProblem {
  const text = cleanErrorText(error);
  if (text.includes('wireless debugging off')) return 'wireless_off';
  return text.includes('not paired') ? 'unauthorized' : 'start_failed';
}

export interface PhoneControlPanel {
  use: UseBoundStore<StoreApi<PhoneControl>>;
  /** Tries again to reach the control service, at a port when one is given. */
  retryPhoneControl(port?: number): Promise<void>;
}

export function phoneControlPanel(native: PhoneNative): PhoneControlPanel {
  const use = create<PhoneControl>()(() => ({
    step: '',
    busy: false,
    message: '',
    problem: null,
    status: null,
    asksPort: false,
  }));

  const connect = (port: number | undefined) => {
    if (port !== undefined && native.connectPort) return native.connectPort(port);
    return native.retry ? native.retry() : native.startHelper();
  };

  return {
    use,
    async retryPhoneControl(port) {
      const { step, status: last } = use.getState();
      use.setState({ busy: true, message: '' });
      try {
        await connect(port);
        use.setState({ problem: null, asksPort: false });
      } catch (error) {
        if (!last?.helperState) use.setState({ problem: problemOf(error) });
      }
      const status = await native.status().catch(() => null);
      if (status) {
        const stays = SERVICE_STEPS.includes(step) && (status.helperState ?? step) === step;
        use.setState({ status, ...(stays && { step }) });
      }
      use.setState({ busy: false });
    },
  };
}

import { getAppName } from '../application/index.ts';
import { hasDisplay } from '../browser/index.ts';
import { powershell, quoted, run } from '../shell/index.ts';
import { runWithLetters } from './system.ts';

export interface PlainMessage {
  text: string;
  close: string;
  /** A second button. */
  offer?: string;
}

type Show = (message: PlainMessage) => Promise<boolean>;

/** These programs end with the code 1 when the user only closes the message. */
const chosen = (answer: Promise<unknown>): Promise<boolean> =>
  answer.then(
    () => true,
    (error) => {
      if (error.code === 1) return false;
      throw error;
    },
  );

const byZenity: Show = ({ text, close, offer }) => {
  const question = ['--question', `--ok-label=${offer}`, `--cancel-label=${close}`];
  const kind = offer ? question : ['--error', `--ok-label=${close}`];
  const shown = ['--no-markup', '--width=460', `--title=${getAppName()}`, `--text=${text}`];
  return chosen(runWithLetters('zenity', [...kind, ...shown]));
};

const byKdialog: Show = ({ text, close, offer }) => {
  const kind = offer ? ['--warningyesno', text, '--yes-label', offer, '--no-label', close] : ['--error', text];
  return chosen(runWithLetters('kdialog', ['--title', getAppName(), ...kind]));
};

const byNotification: Show = async ({ text }) => {
  await run('notify-send', ['--urgency=critical', getAppName(), text]);
  return false;
};

const byXmessage: Show = async ({ text, close }) => {
  const letters = ['-xrm', '*international: true'];
  await chosen(runWithLetters('xmessage', [...letters, '-center', '-buttons', `${close}:0`, text]));
  return false;
};

const byScript: Show = async ({ text, close, offer }) => {
  const buttons = offer ? '{item 3 of argv, item 4 of argv}' : '{item 3 of argv}';
  const dialog = `display dialog (item 1 of argv) with title (item 2 of argv) buttons ${buttons} default button 1 with icon stop`;
  const lines = ['on run argv', 'activate', `button returned of (${dialog})`, 'end run'].flatMap((line) => [
    '-e',
    line,
  ]);
  const pressed = await run('osascript', [...lines, text, getAppName(), close, ...(offer ? [offer] : [])]);
  return pressed.trim() === offer;
};

const byPowerShell: Show = async ({ text, offer }) => {
  // Its buttons have the system's own words.
  const [shown, buttons] = offer ? [`${text}\n\n${offer}?`, 'YesNo'] : [text, 'OK'];
  const owner = '(New-Object Windows.Forms.Form -Property @{TopMost=$true})';
  const box = `[Windows.Forms.MessageBox]::Show(${owner}, ${quoted(shown)}, ${quoted(getAppName())}, '${buttons}', 'Error')`;
  return (await powershell(`Add-Type -AssemblyName System.Windows.Forms; ${box}`)).trim() === 'Yes';
};

const programs: Partial<Record<NodeJS.Platform, Show[]>> = {
  darwin: [byScript],
  win32: [byPowerShell],
  linux: [byZenity, byKdialog, byNotification, byXmessage],
};

/**
 * Shows a message by whatever the system has for that, since the application has no window yet. Resolves when the user has
 * seen it: true for the offer's button. Where nothing can be seen, it does nothing.
 */
export async function showWithoutWindow(message: PlainMessage): Promise<boolean> {
  if (!hasDisplay()) return false;
  for (const show of programs[process.platform] ?? [])
    try {
      return (await show(message)) && message.offer !== undefined;
    } catch {
      // It isn't installed, or can't show anything here.
    }
  return false;
}

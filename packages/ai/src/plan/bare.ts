import type { BareConfig } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';

/** They have no tick of their own in a profile: they come with `bash`. */
export const BG_TOOL_NAMES: readonly string[] = ['bash_output', 'bash_kill', 'bash_watch'];

/** The profile that Reruvovid starts with. Its prompt follows the interface language. */
export const BARE_DEFAULT: Readonly<BareConfig> = {
  get system() {
    return mt(
      `你是一个编程助手，在这台电脑上的一个项目文件夹里和用户一起读代码、改代码、运行命令。
项目文件夹：{{项目文件夹}}
今天是 {{今天}}。
文件路径都相对于项目文件夹。用用户使用的语言回答，简洁直接。`,
      `You are a coding assistant, working with the user in a project folder on this computer to read code, edit code and run commands.
Project folder: {{project folder}}
Today is {{today}}.
File paths are all relative to the project folder. Answer in the language the user uses, concisely and directly.`,
    );
  },
  tools: ['read_file', 'write_file', 'edit_file', 'bash'],
  app: false,
  mcp: false,
  browser: false,
  desktop: false,
  runtime: 'flash',
  extensions: [],
  paths: [],
};

let today = { key: '', text: '' };

/** Writing a date out takes as long as all the rest of a system prompt, and each turn needs several. */
export function todayText(): string {
  const [now, language] = [new Date(), mt('zh-CN', 'en-US')];
  const key = `${now.toDateString()} ${language}`;
  if (today.key !== key) {
    const options = { year: 'numeric', month: 'long', day: 'numeric', weekday: 'long' } as const;
    today = { key, text: now.toLocaleDateString(language, options) };
  }
  return today.text;
}

/** A profile's prompt with its placeholders filled, and otherwise exactly as the user wrote it. */
export const fillBare = (text: string, root: string): string =>
  text.replace(/\{\{(?:(项目文件夹|project folder)|今天|today)\}\}/g, (_, folder) => (folder ? root : todayText()));

/** Tells which main tools a conversation gets: all without a profile, else the ticked ones. */
export const mainToolOn =
  (profile?: BareConfig) =>
  (name: string): boolean =>
    !profile || profile.tools.includes(BG_TOOL_NAMES.includes(name) ? 'bash' : name);

/*
 * Guesses whether a rule that has only a sentence speaks of a given call. It goes from general to
 * particular: the vocabulary of the call's effect, then phrases about leaving the computer or not
 * being undoable, then names taken from the call, and last single words of the sentence. The first
 * hit decides. `ownerRuleMatches` asks this only for "ask" rules, so a wrong hit costs a question,
 * while a miss leaves the rule without force.
 */
import { type PermAction, type PermEffect, parseShellForGuard } from '../../guard/index.ts';
import { hostsOf } from './targets.ts';

/** How owners speak of each effect, in Chinese and English. */
const WORDS: Partial<Record<PermEffect, RegExp>> = {
  read_external: /上网|网页|搜索|web|internet|online|search/,
  write_workspace: /写文件|改文件|保存|write|edit|change|save/,
  write_app: /书库|卡片|脑图|笔记|library|card|map|note/,
  delete: /删|清空|移除|丢|delet|remov|eras|trash/,
  exec_sandboxed: /命令|终端|脚本|运行|command|terminal|script|shell|run/,
  exec_net: /命令|终端|脚本|运行|command|terminal|script|shell|run/,
  exec_unsandboxed: /命令|终端|脚本|运行|command|terminal|script|shell|run/,
  download: /下载|download/,
  browser_open: /打开网|网站|网页|浏览|site|page|brows/,
  browser_interact: /点击|网站|网页|浏览|click|site|page|brows/,
  browser_commit: /提交|下单|预订|发布|网站|网页|submit|order|book|post|site|page/,
  desktop_interact: /电脑|桌面|软件|程序|desktop|computer|app/,
  desktop_commit: /电脑|桌面|软件|程序|提交|desktop|computer|app|submit/,
  desktop_pointer: /鼠标|电脑|桌面|mouse|pointer|desktop|computer/,
  mcp_write: /改|写|创建|更新|change|write|creat|updat/,
  outbound_message: /发送|发出|发消息|发邮件|邮件|回复|转发|send|mail|messag|reply|forward/,
  memory_write: /记忆|记住|memor|remember/,
  spawn: /子代理|subagent/,
  delegate: /编程|代码|zarize|cod(e|ing)|program/i,
  bot_admin: /bot|机器人/i,
  payment: /钱|付|买|支付|转账|pay|money|buy|purchas|transfer/,
  security_setting: /密码|权限|安全|password|permission|secur/,
  persistence: /开机|自动启动|定时|启动项|startup|schedul|cron/,
  secret: /密码|验证码|password|secret/,
};

const LEAVES = /外发|传出|离开(这台)?电脑|对外|leav|outside|external|upload|share|上传|分享/;
const IRREVERSIBLE = /不可逆|撤不回|无法撤销|irrevers|can.?t be undone|cannot be undone|permanent/;
/**
 * Left out of the last, loosest step only. Without this, "file" in a sentence would hit
 * `write_file`, and "com" a host that ends in `.com`.
 */
const STOP_WORDS = new Set(
  'the and for with ask always before after any all not from into when that this you your use using file files tool tools com www http https never let me'.split(
    ' ',
  ),
);

/** A name of Latin letters counts as a whole word only: "at" is not in "what". */
function containsPhrase(text: string, phrase: string): boolean {
  // A hit inside a longer word doesn't end the search: in "digit git" the one at 2 is rejected and
  // the one at 6 counts.
  for (let at = text.indexOf(phrase); at >= 0; at = text.indexOf(phrase, at + 1)) {
    // Only lower-case Latin letters and digits join, so both texts must be lowered before. A
    // Chinese character right beside "git" doesn't hide it.
    const joins = (a: string | undefined, b: string | undefined) => /[a-z\d]/.test(a ?? '') && /[a-z\d]/.test(b ?? '');
    if (!joins(text[at - 1], phrase[0]) && !joins(phrase.at(-1), text[at + phrase.length])) return true;
  }
  return false;
}

/**
 * Takes either kind of slash and skips empty parts, so `notes/` gives `notes`.
 */
const lastName = (path: string | undefined) => path?.split(/[/\\]/).findLast(Boolean);

/** Whether a rule that is only words speaks of this call. It tightens, so in doubt it holds. */
export function ruleWordsMatch(ruleText: string, action: PermAction, windows: boolean): boolean {
  const text = ruleText.toLowerCase();
  const { tool, effect, target = {}, leavesComputer, reversible } = action;
  // These desktop tools are also matched by the words for desktop use, whatever effect the call
  // was given.
  const pseudo: PermEffect | undefined =
    tool === 'desktop_pointer'
      ? 'desktop_pointer'
      : tool === 'desktop_act' && target.command
        ? 'desktop_commit'
        : undefined;
  if (WORDS[effect]?.test(text) || (pseudo && WORDS[pseudo]?.test(text))) return true;
  if ((leavesComputer && LEAVES.test(text)) || (!reversible && IRREVERSIBLE.test(text))) return true;
  const programs = target.command ? parseShellForGuard(target.command, windows).words : [];
  // Names under two characters are dropped, as they would turn up in almost any sentence. Programs
  // lose their folder first: `/usr/bin/git` is looked for as `git`.
  const names = [
    tool,
    target.set,
    target.setName,
    target.mcp?.server,
    target.mcp?.tool,
    lastName(target.path),
    target.app,
    ...hostsOf(action),
    ...programs.map(lastName),
  ]
    .filter((name): name is string => (name?.length ?? 0) >= 2)
    .map((name) => name.toLowerCase());
  if (names.some((name) => containsPhrase(text, name))) return true;
  const tokens = (text.match(/[a-z0-9][a-z0-9_.-]{2,}/g) ?? []).filter((token) => !STOP_WORDS.has(token));
  const toolName = tool.toLowerCase();
  const others = names.filter((name) => name !== toolName);
  // Splits `app_delete_nodes` into "app delete nodes", so that "nodes" can be found as a whole
  // word.
  const spaced = toolName.replace(/[^a-z\d]+/g, ' ');
  // The tool's name needs whole words, but for the other names a part is enough: "exam" hits the
  // host `a.example`.
  return tokens.some((token) => containsPhrase(spaced, token) || others.some((name) => name.includes(token)));
}

/*
 * Gives the short title for an action, looked up by its effect. The titles are functions, so tx
 * runs when a title is asked for and not when the module loads. The table is keyed by PermEffect,
 * so an effect added there without a title fails the type check.
 */
import { tx } from '@lumivane/core/i18n';
import type { PermAction, PermEffect } from '../../guard/index.ts';

/** What the owner is asked, in a few words; the card's detail tells the rest. */
const TITLES: Record<PermEffect, () => string> = {
  read_local: () => tx('想读一个文件'),
  read_external: () => tx('想读一个网页'),
  write_workspace: () => tx('想写一个文件'),
  write_app: () => tx('想改书库'),
  delete: () => tx('想删东西'),
  exec_sandboxed: () => tx('想运行一条命令'),
  exec_net: () => tx('想运行一条能联网的命令'),
  exec_unsandboxed: () => tx('想在沙箱外运行一条命令'),
  download: () => tx('想下载一个文件'),
  browser_view: () => tx('想看一个网页'),
  browser_open: () => tx('想打开一个网页'),
  browser_interact: () => tx('想在网页上操作'),
  browser_commit: () => tx('想在网页上提交'),
  desktop_view: () => tx('想看这台电脑的屏幕'),
  desktop_interact: () => tx('想操作一个程序'),
  desktop_commit: () => tx('想在一个程序里提交'),
  desktop_screen: () => tx('想移动窗口'),
  desktop_pointer: () => tx('想用你的鼠标和键盘'),
  mcp_read: () => tx('想用一个 MCP 工具查东西'),
  mcp_write: () => tx('想用一个 MCP 工具改东西'),
  outbound_message: () => tx('想发一条消息'),
  network_private: () => tx('想访问内网'),
  memory_write: () => tx('想改记忆'),
  spawn: () => tx('想让别的助手做事'),
  delegate: () => tx('想把编程任务交给 Zarize'),
  bot_admin: () => tx('想管理 Bot'),
  secret: () => tx('想填一个密码框'),
  payment: () => tx('想花钱'),
  security_setting: () => tx('想改安全设置'),
  persistence: () => tx('想装一个会自己运行的东西'),
  internal: () => tx('想做一件事'),
};

/**
 * Viewing the desktop has two titles: with an app named it asks about that program's window,
 * without one the table's wording about the whole screen stands.
 */
export const approvalTitle = ({ effect, target }: Pick<PermAction, 'effect' | 'target'>): string =>
  effect === 'desktop_view' && target?.app ? tx('想看一个程序的窗口') : TITLES[effect]();

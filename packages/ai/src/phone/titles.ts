/*
 * Gives people a label and a short hint for each phone tool, keyed by the name of the tool. The
 * `Record` over `PhoneToolName` makes the compiler insist on an entry for every name, so a new
 * tool can't go without its title. It is a function, not a constant, so that the texts are looked
 * up through `tx` at each call and not once when the module loads.
 */
import { tx } from '@lumivane/core/i18n';
import type { PhoneToolName } from './types.ts';

export interface PhoneToolTitle {
  label: string;
  /** What people read of it. */
  hint: string;
}

/** Apart from the tools themselves, whose word lists would otherwise come with every chat. */
export const phoneToolTitles = (): Record<PhoneToolName, PhoneToolTitle> => ({
  phone_apps: {
    label: tx('手机上的 App'),
    hint: tx('列出这台手机上能打开的 App。'),
  },
  phone_launch: {
    label: tx('在后台屏打开 App'),
    hint: tx('在手机的后台屏上打开一个 App，不影响你正在用的屏幕。'),
  },
  phone_observe: {
    label: tx('读取后台屏'),
    hint: tx('读取后台屏上 App 的按钮、输入框和文字。'),
  },
  phone_act: {
    label: tx('在后台屏操作'),
    hint: tx('在后台屏的 App 里点、填字、滚动、返回（付款先问你）。'),
  },
  phone_share: {
    label: tx('分享文字到 App'),
    hint: tx('用手机的「分享」把一段字交给某个 App（比如发到微信的某个聊天），不用点输入框。'),
  },
  phone_clock: {
    label: tx('闹钟、计时器、日程'),
    hint: tx('在手机上设闹钟、计时器，或往日历里加日程（走系统的标准入口，不用点时钟、日历的界面）。'),
  },
  phone_collect: {
    label: tx('翻屏读内容'),
    hint: tx('在后台屏的 App 里一边滚动一边读，把好几屏的字一次读回来（聊天记录、长列表）。'),
  },
  phone_find: {
    label: tx('滚动查找'),
    hint: tx('在后台屏的 App 里一直滚动，直到找到某段字，或者滚到底 / 顶。'),
  },
  phone_screenshot: {
    label: tx('后台屏截图'),
    hint: tx('截一张后台屏的图给 AI 看。'),
  },
  phone_look: {
    label: tx('看图找东西'),
    hint: tx('让能看图的模型看一眼后台屏：找没有文字的按钮、图标、输入框的位置，或者说说这一屏是什么。'),
  },
  phone_hand_over: {
    label: tx('交给你处理'),
    hint: tx('把后台屏上的 App 挪到你正在用的屏幕上，让你亲手处理登录、验证码、付款这类，处理好了 AI 接着做。'),
  },
});

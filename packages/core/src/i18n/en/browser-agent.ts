/**
 * Gives the English for an AI's work on web pages: tool names, descriptions of single steps, and
 * the cards that ask for permission. Step phrases start in lower case because they read on inside
 * a sentence: "press Enter" as {what} gives "May submit, send or pay: on {host}, press Enter".
 * Named placeholders let English change the order, as where {text} comes before {ref}. “Allow on
 * this site” is both a choice of its own and quoted in a card, so the two have to change together.
 * Each \n separates the lines of a card and belongs to the key as well.
 */
export default {
  查看标签页: 'List tabs',
  打开网页: 'Open page',
  读页面: 'Read page',
  网页截图: 'Page screenshot',
  点击网页: 'Click on page',
  在网页上输入: 'Type on page',
  在网页上按键: 'Press key on page',
  滚动网页: 'Scroll page',
  输入框: 'input',
  '点击 [{ref}]「{name}」': 'click [{ref}] “{name}”',
  '在 [{ref}]「{name}」里填「{text}」': 'type “{text}” into [{ref}] “{name}”',
  '在 [{ref}]「{name}」里填「{text}」，然后按回车': 'type “{text}” into [{ref}] “{name}”, then press Enter',
  '按 {key}（焦点在「{name}」）': 'press {key} (focus on “{name}”)',
  '按 {key}': 'press {key}',
  '在对话框「{message}」里填「{text}」': 'type “{text}” into the dialog “{message}”',
  '在对话框「{message}」里点确定': 'choose OK in the dialog “{message}”',
  '离开这个网页？': 'Leave this page?',
  '可能是提交 / 发送 / 付款：在 {host} 上{what}': 'May submit, send or pay: on {host}, {what}',
  '这一步可能不能撤销，每次都要你确认。\n页面：{title}\n{url}':
    'This step may be irreversible, so you are asked every time.\nPage: {title}\n{url}',
  '让 AI 在 {host} 上点击、输入': 'Let the AI click and type on {host}',
  '这一步：{what}\n页面：{title}\n{url}\n\n选「这个网站都允许」后，这段对话里在 {host} 上的点击、输入不再询问（提交、发送、付款仍然每次问）。':
    'This step: {what}\nPage: {title}\n{url}\n\nAfter “Allow on this site”, clicks and typing on {host} no longer ask in this chat (submitting, sending and paying still ask every time).',
  这个网站都允许: 'Allow on this site',
  '让 AI 打开、阅读 {host}': 'Let the AI open and read {host}',
  '{url}\n\n网页会带着你在内置浏览器里的登录状态打开。允许后，这段对话里在 {host} 上打开和阅读不再询问。':
    '{url}\n\nThe page opens with your sign-ins of the built-in browser. Once you allow it, opening and reading {host} no longer asks in this chat.',
  '在你登录过的 {host} 上，打开 AI 自己写的网址':
    'Open an address that the AI wrote itself, on {host} where you are signed in',
  '{url}\n\n打开这样的网址，可能就已经替你发送或更改了什么，所以每次都问。':
    '{url}\n\nOpening such an address can already send or change something in your name, so you are asked every time.',
  '和 AI 看同一个网页': 'See the same page as the AI',
  '问 Zarize': 'Ask Zarize',
  在浏览器模式里打开: 'Open in Browser mode',
  '在 Zarize 里打开': 'Open in Zarize',
  '问问这个网页，或者让 Zarize 替你操作。它知道你开着哪些标签页、选中了什么。':
    'Ask about this page, or have Zarize act on it. It knows your open tabs and what you have selected.',
};

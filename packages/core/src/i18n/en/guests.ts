/**
 * Gives the English wording for web pages opened inside the application: clipboard commands,
 * sign-in, page dialogs, repeated downloads and the reasons why a page did not open. {host} stands
 * for the site in titles such as "Can’t open {host}", while the longer explanations name no site
 * and can follow such a title. Apostrophes are the curly ’, which needs no escape within single
 * quotes.
 */
export default {
  网页已经关了: 'The page has been closed',
  网页只能在这台电脑的窗口里打开: 'Web pages open only in this computer’s windows',
  '内置浏览器没能启动：{message}': 'The built-in browser could not start: {message}',
  复制图片地址: 'Copy image address',
  剪切: 'Cut',
  粘贴: 'Paste',
  '登录 {host}': 'Sign in to {host}',
  '{host} 说': '{host} says',
  '要离开这个网页吗？': 'Leave this page?',
  '填写的内容可能还没保存。': 'What you entered may not be saved.',
  '让 {host} 继续下载吗？': 'Let {host} go on downloading?',
  '这个网页自己接连下载了好几个文件，还想下载更多。':
    'This page has downloaded several files by itself and wants more.',
  继续下载: 'Go on',
  确定: 'OK',
  网址: 'Address',
  离开: 'Leave',
  '打不开 {host}': 'Can’t open {host}',
  这个网页崩溃了: 'This page has crashed',
  '找不到这个网站。看看网址有没有写错，网络通不通。': 'The site can’t be found. Check the address and the network.',
  '现在没有连上网络。': 'There is no network connection.',
  '这个网站的证书有问题，连接可能不安全，所以没有打开。':
    'Something is wrong with the site’s certificate. The connection may be unsafe, so the page was not opened.',
  '这个网址被广告拦截或插件拦下了。': 'Ad blocking or an extension has stopped this address.',
  '这个网站一直在来回跳转。清除它的 Cookie 也许有用。':
    'The site keeps sending the browser in a circle. Clearing its cookies may help.',
  '网站没有给出网页。过一会儿再试试。': 'The site did not send a page. Try again in a while.',
} satisfies Record<string, string>;

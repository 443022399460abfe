/**
 * Words the restart notice for a language change, the browser preview's library name and the
 * notice about phone connections.
 */
export default {
  '换一种语言会重新启动 Lumivane。': 'Choosing another language restarts Lumivane.',
  浏览器预览书库: 'Browser preview library',
  '这个版本还不能从手机连接。': 'This version can’t be reached from a phone yet.',
} satisfies Record<string, string>;

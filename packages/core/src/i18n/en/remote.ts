export default {
  只能看: 'View only',
  能操作: 'Can operate',
  能审批: 'Can approve',

  '电脑上不能远程调用 {ch}': 'The computer does not take {ch} from other devices',
  '这台设备的权限不够（要「{need}」）：在电脑上的「设置 → 手机远程」里调整':
    'This device may not do that (it needs “{need}”): change it on the computer, under Settings → Phone remote',
  '这个页面和电脑上的版本对不上，请重新打开它（{ch}，第 {n} 项）':
    'This page does not match the version on the computer; open it again ({ch}, item {n})',
} satisfies Record<string, string>;

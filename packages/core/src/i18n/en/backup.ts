/**
 * Pairs the Chinese texts about backing up a library with their English wording, from choosing a
 * location to progress, failures and restoring. The Chinese text itself is the key, so a change to
 * its wording or punctuation makes it another key. Names in braces such as `{dir}` stand for
 * values and have to be the same on both sides. A form like `{n|hour|hours}` exists in the English
 * alone, where the noun changes with the number: 1 hour, 3 hours.
 */
export default {
  'lumivane 书库备份': 'Lumivane Library Backup',
  选择备份位置: 'Choose backup location',
  '书库备份会放在这里的「lumivane 书库备份」文件夹里。建议选 iCloud 云盘或移动硬盘。':
    'Backups go into a “Lumivane Library Backup” folder here. iCloud Drive or an external drive is a good choice.',
  备份到这里: 'Back up here',
  请选择书库以外的备份位置: 'Choose a backup location outside the library',
  还没有选备份位置: 'No backup location chosen yet',
  正在备份: 'Backing up',
  找不到书库: 'Library not found',
  书库是空的: 'The library is empty',
  '找不到备份位置 {dir}，请检查那个磁盘是否连着':
    'The backup location {dir} is not there. Please check that its disk is connected',
  同步与备份: 'Sync and backup',
  每天: 'Every day',
  每周: 'Every week',
  '每隔 {n} 小时': 'Every {n} {n|hour|hours}',
  '正在备份… {percent}%': 'Backing up… {percent}%',
  还没有备份: 'No backup yet',
  '上次备份：{time}，{size}（共 {count} 份）': 'Last backup: {time}, {size} ({count} kept)',
  '上次没能备份：{reason}': 'The last backup failed: {reason}',
  '这份备份少了 {n} 个读不了的文件：{names}。之前完整的备份都还留着。':
    'This backup lacks {n} {n|file|files} that could not be read: {names}. Earlier whole backups are kept.',
  '有 {n} 个文件读不了': '{n} {n|file|files} could not be read',
  '书库的备份不完整，到「设置 → 同步与备份」看看：{reason}':
    'The library’s backup is incomplete. See Settings → Sync and backup: {reason}',
  书库备份: 'Library backup',
  备份位置: 'Location',
  自动备份: 'Back up automatically',
  备份间隔: 'How often',
  保留的份数: 'Backups to keep',
  '要恢复，把 zip 解压，再在「书库」里选那个文件夹。':
    'To restore one, unpack the zip and choose that folder under “Library”.',
  立即备份: 'Back up now',
};

import type { SourceLink } from '../../app/src/core/capabilities';
import { sourcesOf } from './records';

const LICENCE_NAMES: Record<string, string> = {
  'Open Government Data License, Taiwan, 1.0': '政府資料開放授權條款第 1 版',
  'Taipei City open-data licence': '臺北市政府資料開放授權',
  'Free to use with its citation': '註明出處即可使用',
  'Public domain': '公眾領域',
};

/** Returns the sources of the given records in the form that the sources dialog lists. */
export function sourceLinks(...records: string[]): SourceLink[] {
  return sourcesOf(...records).map(({ credit, licence, url = '', date }) => ({
    title: `${credit}（${LICENCE_NAMES[licence] ?? licence}）`,
    url,
    date: formatDate(date),
  }));
}

/** Returns the date of a record's first source in Chinese, such as "2021 年 10 月". */
export function sourceDateOf(record: string): string {
  return formatDate(sourcesOf(record)[0].date);
}

function formatDate(date: string): string {
  return date
    .split('-')
    .map((part, index) => `${Number(part)} ${'年月日'[index]}`)
    .join(' ');
}

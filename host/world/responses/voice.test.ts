import { expect, test, vi } from 'vitest';
import { CHINESE, speak } from '../../speech/synthesiser';
import { announcementAudio } from './voice';

vi.mock('../../../app/src/traffic/boarding/announcement-text', () => ({
  announcementChineseText: () => '搭乘長榮航空公司192班機往東京旅客，請由B9號門登機。',
}));

const spec = {
  airport: 'RCTP',
  code: 'BR192',
  airline: '長榮航空',
  airline_en: 'EVA Air',
  destination: '東京',
  destination_en: 'Tokyo',
  gate: '--help',
  stage: 'final' as const,
};

test('a boarding call is one sound file with both languages', async () => {
  const file = Buffer.from((await announcementAudio(spec))!);
  const rate = file.readUInt32LE(28);
  expect(file.toString('latin1', 0, 4)).toBe('RIFF');
  expect(file.readUInt32LE(4)).toBe(file.length - 8);
  expect(file.readUInt32LE(40)).toBe(file.length - 44);
  expect(file.readUInt32LE(40) / rate).toBeGreaterThan(6); // seconds
});

test('speaks Chinese with its tones and does not spell it in English', async () => {
  const { phonemes } = await speak('東京', CHINESE);
  expect(phonemes).toMatch(/^t'ong55_\| tS;'i55N/);
});

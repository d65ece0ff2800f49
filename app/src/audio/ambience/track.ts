export type AmbienceTrack = { playbackEnabled: boolean; url: string; title: string; source: string };

/**
 * Background music for the connecting corridors of Terminal 1. It is off, because we have no recording that we may
 * ship.
 */
export const AMBIENCE_TRACK: Readonly<AmbienceTrack> = {
  playbackEnabled: false,
  url: '/static/audio/ambience/taoyuan-ab-corridor.mp3?v=2.11.35',
  title: 'Quillbay · 廊廳背景音樂',
  source: '',
};
export const AMBIENCE_PERFORMER = 'Quillbay';
export const AMBIENCE_ELEMENT_ID = 'terminal-ambience-audio';

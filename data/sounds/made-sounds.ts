import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';

/** Where `npm run art` leaves the sounds that are not served as static files, each folder with a list of them. */
export const SPEECH_FOLDER = 'data/art/speech';
export const MUSIC_FOLDER = 'data/art/music';
export const LIST_NAME = 'list.json';

export type Language = 'zh' | 'en';
/** Its file is ID.wav. */
export type SpeechClip = { id: string; language: Language; text: string; frames: number; sha256: string };
/** Its file is ID.mp3. */
export type MusicPiece = { id: string; title: string; sha256: string };

const readList = (folder: string) => JSON.parse(readFileSync(join(REPOSITORY, folder, LIST_NAME), 'utf8'));
export const readSpeechClips = (): SpeechClip[] => readList(SPEECH_FOLDER);
export const readMusicPieces = (): MusicPiece[] => readList(MUSIC_FOLDER);

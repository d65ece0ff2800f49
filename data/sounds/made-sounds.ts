import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';

/**
 * Folders in which `npm run art` writes the sounds that are not served as static files. Each contains a list of its
 * sounds.
 */
export const SPEECH_FOLDER = 'data/art/speech';
export const MUSIC_FOLDER = 'data/art/music';
export const LIST_NAME = 'list.json';

export type Language = 'zh' | 'en';
/** A recorded announcement. Its file is named ID.wav. */
export type SpeechClip = { id: string; language: Language; text: string; frames: number; sha256: string };
/** A piece of music. Its file is named ID.mp3. */
export type MusicPiece = { id: string; title: string; sha256: string };

const readList = (folder: string) => JSON.parse(readFileSync(join(REPOSITORY, folder, LIST_NAME), 'utf8'));
export const readSpeechClips = (): SpeechClip[] => readList(SPEECH_FOLDER);
export const readMusicPieces = (): MusicPiece[] => readList(MUSIC_FOLDER);

/*
 * Installs the watchdog with its defaults as soon as the script runs.
 */
import { installBootWatchdog } from './boot-watchdog';

installBootWatchdog();

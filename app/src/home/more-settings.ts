// Not built yet: what the rows of the More tab do. Its lists stand there without icons and react to nothing.
import type { AppConfig } from '../runtime/app-config';

export function decorateSettingsLinks(): void {}
export function bindAppearanceSettings(): void {}
export function bindOnlineSwitch(): void {}
export function bindPrivacyRow(_config: AppConfig): void {}

// Not built yet: the card that leads back to a guidance in progress. No guidance runs, so it is empty.

export const guidanceResumeCardMarkup = (): string => '';

// Not built yet: the page that names every data source.

export const dataSourcesMarkup = (): string => '';

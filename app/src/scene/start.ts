// Not built yet: the airport scene. The page stays on its loading screen.
export {};

/**
 * The area that the airport's own model covers, as [minX, maxX, minZ, maxZ]. Beyond it, the scene draws the city's
 * data.
 */
export const MODEL_WINDOW: [number, number, number, number] = [-2950, 2782, -1650, 1459];

/** The area of the airport's own model. */
export const MODEL_WINDOW: [number, number, number, number] = [-2950, 2782, -1650, 1459];

/**
 * Approximate depths of the seas around the measured grid, as [longitude, latitude, metres]. They only determine the
 * colour of the water.
 */
export const SEA_DEPTHS: readonly (readonly [number, number, number])[] = [
  // Yellow Sea and Bohai
  [120, 38.5, 25],
  [123, 37, 70],
  [124, 34, 75],
  [121.5, 33, 20],
  // East China Sea shelf and the Okinawa Trough
  [123.5, 31, 45],
  [126, 31, 90],
  [122.8, 28.5, 65],
  [125, 28.5, 100],
  [121.5, 27, 40],
  [123.5, 26.8, 120],
  [125.3, 26, 1900],
  [127.8, 28, 1000],
  [129.3, 30.5, 700],
  // Sea of Japan and Korea Strait
  [129.5, 34.8, 100],
  [131.5, 36.5, 1500],
  [134, 38.5, 2700],
  [137, 39.5, 2600],
  // Philippine Sea
  [128, 24, 4500],
  [131, 27, 5200],
  [133, 30.5, 4200],
  [136, 32.5, 4000],
  [139, 28, 3600],
  [135, 24, 5200],
  [139, 20, 4700],
  [130, 20, 5700],
  [125, 21, 5300],
  [127, 16, 5600],
  [133, 14, 5300],
  [138, 12, 4600],
  [126.8, 11, 8500],
  [124, 15, 4700],
  // South China Sea, Gulf of Tonkin, Gulf of Thailand
  [117, 22, 60],
  [114, 21, 80],
  [112, 19.5, 250],
  [108, 20, 45],
  [109.8, 15, 500],
  [112, 16, 1200],
  [115, 18, 3600],
  [118, 17.5, 3900],
  [117, 14.5, 4200],
  [113, 12.5, 3500],
  [110, 11, 200],
  [119.5, 20, 3000],
  // Sulu Sea and the inner Philippine seas
  [121, 10.5, 900],
  [123.5, 12.5, 300],
  [122, 18.9, 500],
];

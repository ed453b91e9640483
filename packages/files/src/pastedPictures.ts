/** The names of the folders, among the temporary files, that hold what has been pasted into a chat or a browser's panel. */
export const PASTED_PICTURES = "korvane-screenshots";
export const PASTED_IN_BROWSER = "korvane-browser-attachments";

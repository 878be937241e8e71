/** Knows where projects' folders are. Their names go with the projects' titles, also while agents work. */
export class ProjectPlaces {
  #folders = new Map<string, string>();

  isAt(projectId: string, folder: string) {
    this.#folders.set(projectId, folder);
  }

  leave(projectId: string) {
    this.#folders.delete(projectId);
  }

  /** For an agent that was told of a folder: what it has to know since, each time once. */
  newsFor(projectId: string, told: string | null): () => string | null {
    let known = told;
    return () => {
      const now = this.#folders.get(projectId) ?? known;
      if (now === known) return null;
      const former = known;
      known = now;
      const news = `The project's folder is now ${now}.`;
      if (former === null) return news;
      return `${news} The old path, ${former}, is no longer the project's: read and write under the new one, also where an earlier answer names the old one.`;
    };
  }
}
